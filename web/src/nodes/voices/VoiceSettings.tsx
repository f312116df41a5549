import { useState } from 'react'
import { useStore } from 'zustand'
import { messageOf } from '../../api/request'
import { listVoices } from '../../api/voices'
import { useEditor } from '../../canvas/editor'
import { listedVoices } from '../../editors/voice/listed-voices'
import { serviceModelId } from '../../model/models/services'
import { dataNumber, dataText } from '../../model/nodes/node-data'
import { defaultVoiceId, offeredVoices, type Voice, withKnownNames } from '../../model/nodes/voices'
import type { DataflowNode } from '../../model/types'
import { useGraph } from '../../store/use-session'
import { Button } from '../../ui/Button'
import { ErrorLine } from '../../ui/Field'
import { Slider } from '../../ui/Slider'
import { TextField } from '../../ui/TextField'
import { useDraft } from '../../ui/use-draft'
import { Choice, Row } from '../Row'
import { useNodeEdit } from '../use-node-edit'

const groups = { system: '官方音色', custom: '定制音色' }

/** Who speaks, and how fast. */
export function VoiceSettings({ node, isEditable }: { node: DataflowNode; isEditable: boolean }) {
  const { session, request, catalog, open } = useEditor()
  const edit = useNodeEdit(node)
  const modelId = useStore(catalog.state, known => serviceModelId(known, 'speech', node.modelId))
  const listed = useStore(listedVoices, known => known[modelId ?? ''])
  const voices = useGraph(session, graph => offeredVoices(graph, node, listed ?? []))
  const [isTyped, setTyped] = useState(false)
  const [isLoading, setLoading] = useState(false)
  const [error, setError] = useState('')
  const voiceId = dataText(node, 'voiceId')
  const disabled = !isEditable

  const choose = ({ id, name, type }: Voice) =>
    edit({ voiceId: id, voiceName: name, voiceType: type })

  const refresh = async () => {
    setLoading(true)
    setError('')
    try {
      const canvasId = await session.ensureCanvas()
      if (!canvasId) throw new Error('请先保存画布')
      const found = await listVoices(request, canvasId, modelId)
      listedVoices.setState({ [modelId ?? '']: withKnownNames(found, voices) })
    } catch (failure) {
      setError(messageOf(failure, '音色列表刷新失败'))
    }
    setLoading(false)
  }

  return (
    <>
      <Choice
        label="音色"
        options={voices.map(({ id, name, type }) => ({
          value: id,
          label: name || id,
          group: groups[type],
        }))}
        value={voiceId || defaultVoiceId}
        disabled={disabled}
        onChange={id => {
          const voice = voices.find(item => item.id === id)
          if (voice) choose(voice)
        }}
      />
      {isTyped && <TypedVoice node={node} disabled={disabled} />}
      <Row label="语速">
        <Speed node={node} disabled={disabled} />
      </Row>
      <div className="ticket-words">
        <Button
          busy={isLoading}
          disabled={disabled}
          title="从声音 API 获取全部音色"
          onClick={refresh}
        >
          刷新音色
        </Button>
        <Button aria-pressed={isTyped} disabled={disabled} onClick={() => setTyped(!isTyped)}>
          手填 ID
        </Button>
        <Button disabled={disabled} onClick={() => open({ what: 'voice', id: node.id, modelId })}>
          定制音色
        </Button>
      </div>
      <ErrorLine>{error}</ErrorLine>
    </>
  )
}

interface PartProps {
  node: DataflowNode
  disabled: boolean
}

function TypedVoice({ node, disabled }: PartProps) {
  const edit = useNodeEdit(node)
  const { text, setText, leave } = useDraft(dataText(node, 'voiceId'), id =>
    edit({ voiceId: id.trim() || null, voiceName: null, voiceType: null }),
  )
  return (
    <Row label="音色 ID">
      <TextField
        aria-label="音色 ID"
        placeholder={defaultVoiceId}
        value={text}
        disabled={disabled}
        onChange={event => setText(event.target.value)}
        onBlur={leave}
      />
    </Row>
  )
}

function Speed({ node, disabled }: PartProps) {
  const edit = useNodeEdit(node)
  const stored = dataNumber(node, 'speed') ?? 1
  /** While the handle is held; one step is stored when it is let go. */
  const [held, setHeld] = useState<number | null>(null)
  const speed = held ?? stored
  const store = () => {
    if (held !== null && held !== stored) edit({ speed: held })
    setHeld(null)
  }
  return (
    <span className="ticket-number">
      <Slider
        label="语速"
        data-keeps-keys=""
        min={0.5}
        max={2}
        step={0.1}
        value={speed}
        disabled={disabled}
        onChange={setHeld}
        onPointerUp={store}
        onKeyUp={store}
        onBlur={store}
      />
      <output className="num">{speed.toFixed(1)}</output>
    </span>
  )
}
