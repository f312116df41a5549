import { Redo2, Undo2 } from 'lucide-react'
import { useEffect, useMemo, useRef, useState } from 'react'
import { messageOf } from '../../api/request'
import { fadeWithin, keepRange, keptLength } from '../../model/media/audio-edit'
import { type DraftPlace, deleteFromDraft, splitDraft } from '../../model/media/audio-timeline'
import type { AudioEdit, Id } from '../../model/types'
import { Button, IconButton } from '../../ui/Button'
import { Confirm } from '../../ui/Confirm'
import { ErrorLine } from '../../ui/Field'
import { takesKeys } from '../../ui/keys'
import { animate, motion } from '../../ui/motion'
import { Panel } from '../Panel'
import './audio-editor.css'
import { loadDecodedAudio } from './decoded-audio'
import { type EditedSound, loadEdit } from './load-edit'
import { SegmentFields } from './SegmentFields'
import { Timeline } from './Timeline'
import { Toolbar } from './Toolbar'
import { useDraftHistory } from './use-draft-history'
import { useAudioPlayer } from './use-player'

interface Props {
  assetId: Id
  url: string
  title: string
  request: typeof fetch
  edit?: AudioEdit
  onClose: () => void
  /** Stores what is kept, in place or as a node of its own; false when that failed. */
  onSave: (edit: AudioEdit, asNode: boolean) => Promise<boolean>
  canSaveAs?: boolean
}

/** Cuts and fades a sound. The file stays as it is. */
export function AudioEditor(props: Props) {
  const { assetId, url, title, request, edit, onClose, onSave, canSaveAs = true } = props
  const [sound, setSound] = useState<EditedSound>()
  const [error, setError] = useState('')
  const [isSaving, setSaving] = useState(false)
  const [loop, setLoop] = useState(false)
  const [speed, setSpeed] = useState(1)
  const [zoom, setZoom] = useState(1)
  const [isLeaving, setLeaving] = useState(false)
  const [chosen, setSelected] = useState(0)
  const flash = useRef<HTMLDivElement>(null)
  const history = useDraftHistory()
  const { draft } = history
  const selected = Math.min(chosen, (draft?.edit.segments.length ?? 1) - 1)

  const load = () => {
    setError('')
    loadEdit(request, url, assetId, edit).then(
      loaded => {
        setSound(loaded)
        history.begin({ edit: loaded.edit, start: 0, end: keptLength(loaded.edit) })
      },
      reason => setError(messageOf(reason, '音频无法打开')),
    )
  }
  // What is edited is what there was at the opening, whatever happens to the node meanwhile.
  // biome-ignore lint/correctness/useExhaustiveDependencies: once
  useEffect(load, [])

  const heard = useMemo(() => draft && fadeWithin(draft.edit, draft.start, draft.end), [draft])
  const player = useAudioPlayer({
    load: async () => (await loadDecodedAudio(request, url)).buffer,
    program: draft && heard && { ...draft, edit: heard, loop },
    speed,
    onError: setError,
  })

  const cut = (change: (place: DraftPlace) => ReturnType<typeof deleteFromDraft>) => {
    setError('')
    try {
      const { position } = player.state.getState()
      const after = change({ position, selected })
      history.keep(after.draft)
      setSelected(after.selected)
      player.stop()
      player.seek(after.position)
      if (flash.current) animate(flash.current, [{ opacity: 0.16 }, { opacity: 0 }], motion.flash)
    } catch (failure) {
      setError(messageOf(failure, '无法分割音频'))
    }
  }
  const split = () => draft && cut(({ position }) => splitDraft(draft, position))
  const remove = () => {
    if (draft && draft.edit.segments.length > 1) cut(place => deleteFromDraft(draft, place))
  }

  const save = async (asNode: boolean) => {
    if (!draft || !heard || isSaving) return
    setSaving(true)
    setError('')
    try {
      const isSaved = await onSave(keepRange(heard, draft.start, draft.end), asNode)
      if (isSaved) onClose()
      else setError('保存失败，请重试')
    } catch (failure) {
      setError(messageOf(failure, '保存失败，请重试'))
    } finally {
      setSaving(false)
    }
  }

  const leave = () => {
    if (history.canUndo) setLeaving(true)
    else onClose()
  }
  // So do the closing window and a reload.
  useEffect(() => {
    if (!history.canUndo) return
    const ask = (event: BeforeUnloadEvent) => event.preventDefault()
    window.addEventListener('beforeunload', ask)
    return () => window.removeEventListener('beforeunload', ask)
  }, [history.canUndo])

  const onKey = (event: React.KeyboardEvent) => {
    const isCommand = event.ctrlKey || event.metaKey
    if (isCommand && event.key.toLowerCase() === 'z')
      event.shiftKey ? history.redo() : history.undo()
    else if (isCommand || event.altKey || isTyping(event.target)) return
    else if (event.key === ' ') player.toggle()
    else if (event.key === 'Delete') remove()
    else return
    event.preventDefault()
  }

  return (
    <Panel
      title="编辑音频"
      subject={title}
      closeLabel="关闭 (Esc)"
      className="audio-editor"
      onClose={() => !isSaving && leave()}
      onKey={onKey}
      tools={
        <>
          <IconButton
            icon={Undo2}
            label="撤销 (Ctrl+Z)"
            disabled={!history.canUndo}
            onClick={history.undo}
          />
          <IconButton
            icon={Redo2}
            label="重做 (Ctrl+Shift+Z)"
            disabled={!history.canRedo}
            onClick={history.redo}
          />
        </>
      }
      footer={
        <>
          {draft && <ErrorLine>{error}</ErrorLine>}
          <Button onClick={leave} disabled={isSaving}>
            取消
          </Button>
          {canSaveAs && (
            <Button kind="outline" disabled={!draft || isSaving} onClick={() => save(true)}>
              另存为节点
            </Button>
          )}
          <Button kind="seal" disabled={!draft} busy={isSaving} onClick={() => save(false)}>
            {isSaving ? '保存中…' : '应用编辑'}
          </Button>
        </>
      }
    >
      {isLeaving && (
        <Confirm
          question="放弃未保存的音频编辑？"
          action="放弃修改"
          keep="继续编辑"
          onConfirm={onClose}
          onClose={() => setLeaving(false)}
        />
      )}
      {draft && heard && sound ? (
        <>
          <Timeline
            sound={{ ...sound, edit: heard }}
            draft={draft}
            history={history}
            player={player}
            zoom={zoom}
            setZoom={setZoom}
            selected={selected}
            onSelect={setSelected}
            flash={flash}
          />
          <Toolbar
            edit={draft.edit}
            player={player}
            loop={loop}
            setLoop={setLoop}
            speed={speed}
            setSpeed={setSpeed}
            zoom={zoom}
            setZoom={setZoom}
            onSplit={split}
            onDelete={remove}
          />
          <SegmentFields draft={draft} history={history} selected={selected} />
        </>
      ) : (
        <div className="audio-loading">
          {error ? (
            <>
              <ErrorLine>{error}</ErrorLine>
              <Button kind="outline" onClick={load}>
                重新加载
              </Button>
            </>
          ) : (
            <p role="status">正在读取音频…</p>
          )}
        </div>
      )}
    </Panel>
  )
}

/** Sliders take arrows only: the space bar still plays. */
function isTyping(target: EventTarget): boolean {
  const isSlider = target instanceof Element && target.matches('[role="slider"], [type="range"]')
  return takesKeys(target) && !isSlider
}
