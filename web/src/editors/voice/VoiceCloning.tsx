import { Upload } from 'lucide-react'
import { useRef, useState } from 'react'
import { messageOf } from '../../api/request'
import { cloneVoice } from '../../api/voices'
import { changeNode } from '../../canvas/commands/cards'
import { useEditor } from '../../canvas/editor'
import type { EditorProps } from '../../canvas/open'
import { newId } from '../../model/new-id'
import { withData } from '../../model/nodes/node-data'
import type { Voice } from '../../model/nodes/voices'
import { cutText } from '../../model/text'
import type { Id } from '../../model/types'
import { Button } from '../../ui/Button'
import { Dialog } from '../../ui/Dialog'
import { ErrorLine, Field } from '../../ui/Field'
import { TextField } from '../../ui/TextField'
import './voice.css'
import { addVoice } from './listed-voices'
import { checkSample } from './sample'

const defaultName = '我的音色'

/** Makes a voice from a recording of somebody speaking, for the speech node that asked for it. */
export function VoiceCloning({ node, modelId }: EditorProps<'voice'>) {
  const editor = useEditor()
  const [isBusy, setBusy] = useState(false)
  const take = ({ id, name, type }: Voice) => {
    const voice = { voiceId: id, voiceName: name, voiceType: type }
    changeNode(editor, node.id, item => withData(item, voice))
    editor.close(node.id)
  }
  return (
    <Dialog open title="定制音色" onClose={() => !isBusy && editor.close(node.id)}>
      <CloningForm modelId={modelId} isBusy={isBusy} setBusy={setBusy} onCreated={take} />
    </Dialog>
  )
}

interface FormProps {
  modelId?: Id
  isBusy: boolean
  setBusy: (isBusy: boolean) => void
  onCreated: (voice: Voice) => void
}

/** What is made of another recording is another voice. */
const sampleOf = (file?: File) => ({ voiceId: `voice_${newId().replaceAll('-', '')}`, file })

function CloningForm({ modelId, isBusy, setBusy, onCreated }: FormProps) {
  const { session, request } = useEditor()
  const [name, setName] = useState(defaultName)
  // Its id is kept for another try: the service may have made the voice although its answer got lost.
  const [{ voiceId, file }, setSample] = useState(() => sampleOf())
  const [error, setError] = useState('')
  const picker = useRef<HTMLInputElement>(null)

  const create = async () => {
    setBusy(true)
    setError('')
    try {
      const sample = await checkSample(file)
      const canvasId = await session.ensureCanvas()
      if (!canvasId) throw new Error('请先保存画布')
      await cloneVoice(request, canvasId, { voiceId, modelId, file: sample })
      const voice: Voice = { id: voiceId, name: name.trim() || defaultName, type: 'custom' }
      addVoice(modelId ?? '', voice)
      onCreated(voice)
    } catch (failure) {
      setError(messageOf(failure, '定制音色失败，请重试'))
    } finally {
      setBusy(false)
    }
  }

  return (
    <>
      <Field label="音色名称">
        {control => (
          <TextField
            {...control}
            value={name}
            disabled={isBusy}
            data-initial-focus
            onChange={event => setName(cutText(event.target.value, 80))}
          />
        )}
      </Field>
      <Field
        label="声音样本"
        hint="上传清晰的单人录音，10 秒到 5 分钟，MP3 / M4A / WAV，最大 20 MB。"
      >
        {control => (
          <div className="sample">
            <input
              {...control}
              ref={picker}
              className="unseen"
              type="file"
              tabIndex={-1}
              accept="audio/*,.mp3,.m4a,.wav"
              disabled={isBusy}
              onChange={event => setSample(sampleOf(event.target.files?.[0]))}
            />
            <Button
              kind="outline"
              icon={Upload}
              disabled={isBusy}
              onClick={() => picker.current?.click()}
            >
              选择文件
            </Button>
            <span className="clip muted">{file?.name}</span>
          </div>
        )}
      </Field>
      <p className="muted">
        通过当前声音 API 复刻，需服务商开通权限，费用以服务商为准。创建后请在 7
        天内生成一次语音以保留音色。
      </p>
      <ErrorLine>{error}</ErrorLine>
      <div className="sample-act">
        <Button kind="seal" busy={isBusy} onClick={create}>
          {isBusy ? '正在创建…' : '创建并使用'}
        </Button>
      </div>
    </>
  )
}
