import { X } from 'lucide-react'
import { useState } from 'react'
import { focusNodes } from '../../canvas/view-commands'
import { indexOf } from '../../model/flow/graph-index'
import { type ImageMark, markLabelLength, marksOf } from '../../model/nodes/image-marks'
import { cutText } from '../../model/text'
import { useGraph, useSession } from '../../store/use-session'
import { Button, IconButton } from '../../ui/Button'
import { classes } from '../../ui/classes'
import { isComposing, isSendKey } from '../../ui/keys'
import { useDraft } from '../../ui/use-draft'
import {
  changeMark,
  type Marked,
  markedSize,
  removeMark,
  renameMark,
  startMarking,
} from '../marking'
import { draftRoom, send } from '../send'
import { useAssistant } from '../state'
import { useMarked, useReferences } from '../use-references'
import './marks.css'

/** The marked picture with a request for each place on it. */
export function Marks() {
  const { editor } = useAssistant()
  const marked = useMarked()
  const { images } = useReferences('')
  const place = images.findIndex(({ assetId }) => assetId === marked?.assetId) + 1
  const marks = useGraph(editor.session, graph => {
    const node = indexOf(graph).nodes.get(marked?.nodeId ?? '')
    return node && marked ? marksOf(node, marked.assetId) : []
  })
  if (!marked) return null
  return (
    <div className="marks">
      <div className="marks-source">
        <button type="button" onClick={() => focusNodes(editor, [marked.nodeId])}>
          <img src={editor.assetUrl(marked.assetId, { width: 128 })} alt="" />
          标记原图{images.length > 1 && `（图 ${place}）`}
        </button>
        <span className="muted">{marks.length === 0 && '点击图片，标出要修改的位置'}</span>
        <Button onClick={() => editor.close(marked.nodeId)}>完成标记</Button>
      </div>
      {marks.map((mark, at) => (
        <MarkRow
          key={mark.id}
          mark={mark}
          number={at + 1}
          next={marks[at + 1]}
          marked={marked}
          isLast={at === marks.length - 1}
        />
      ))}
    </div>
  )
}

interface RowProps {
  mark: ImageMark
  number: number
  next?: ImageMark
  marked: Marked
  isLast: boolean
}

function MarkRow({ mark, number, next, marked, isLast }: RowProps) {
  const assistant = useAssistant()
  const { editor, state } = assistant
  const [isNaming, setNaming] = useState(false)
  const isLabelled = useSession(editor.session, ({ runs }) => !runs.has(mark.id))
  const { text, setText, leave } = useDraft(mark.edit ?? '', (edit, typing) =>
    changeMark(editor, marked, mark.id, { edit }, { typing }),
  )

  /** Takes a mark away; what was asked for there stays in the message. */
  const dissolve = (gone: ImageMark, request: string) => {
    removeMark(editor, marked, gone.id)
    if (!request.trim()) return
    state.setState(({ draft }) => ({ draft: draft ? `${draft}\n${request}` : request }))
  }
  const onKeyDown = (event: React.KeyboardEvent<HTMLTextAreaElement>) => {
    const { selectionStart, selectionEnd, value } = event.currentTarget
    const isCaret = selectionStart === selectionEnd && !event.repeat
    if (event.key === 'Backspace' && isCaret && selectionStart === 0) dissolve(mark, text)
    else if (event.key === 'Delete' && isCaret && next && selectionEnd === value.length) {
      dissolve(next, next.edit ?? '')
    } else if (isSendKey(event)) {
      leave()
      send(assistant)
    } else return
    event.preventDefault()
  }
  return (
    <div className={classes('mark-row', marked.current === mark.id && 'is-current')}>
      <div className="mark-chip">
        <button
          type="button"
          aria-label={`编辑标记 ${number}：${mark.label || (isLabelled ? '此处' : '识别中')}`}
          aria-expanded={isNaming}
          onClick={() => {
            startMarking(editor, marked.nodeId, marked.assetId, mark.id)
            setNaming(!isNaming)
          }}
        >
          <span className="num">{number}</span>
          <span className="clip">{mark.label || (isLabelled ? '此处' : '识别中…')}</span>
        </button>
        <MarkPreview mark={mark} marked={marked} />
      </div>
      {isNaming ? (
        <MarkName
          mark={mark}
          number={number}
          marked={marked}
          onClose={() => setNaming(false)}
          onRemove={() => dissolve(mark, text)}
        />
      ) : (
        <textarea
          // biome-ignore lint/a11y/noAutofocus: whoever has just marked a place says what is wanted there
          autoFocus={marked.current === mark.id && !mark.label}
          data-point-words={marked.current === mark.id ? '' : undefined}
          rows={1}
          aria-label={`标记 ${number} 修改要求`}
          placeholder={isLast ? '想怎么改这里？' : undefined}
          value={text}
          spellCheck={false}
          onFocus={() => startMarking(editor, marked.nodeId, marked.assetId, mark.id)}
          onChange={event => {
            const room = draftRoom(assistant) - state.getState().draft.length
            setText(
              cutText(event.target.value, Math.max(room + (mark.edit ?? '').length, text.length)),
            )
          }}
          onBlur={leave}
          onKeyDown={onKeyDown}
        />
      )}
    </div>
  )
}

interface NameProps {
  mark: ImageMark
  number: number
  marked: Marked
  onClose: () => void
  onRemove: () => void
}

function MarkName({ mark, number, marked, onClose, onRemove }: NameProps) {
  const { editor } = useAssistant()
  const { text, setText, leave, discard } = useDraft(
    mark.label,
    label => renameMark(editor, marked, mark.id, label),
    { rests: false },
  )
  return (
    <div className="mark-name">
      <input
        // biome-ignore lint/a11y/noAutofocus: the user asked for this field
        autoFocus
        aria-label={`标记 ${number} 物体名称`}
        placeholder="填写物体名称"
        maxLength={markLabelLength}
        value={text}
        onChange={event => setText(event.target.value)}
        onBlur={leave}
        onKeyDown={event => {
          if (isComposing(event)) return
          if (event.key === 'Escape') discard()
          if (event.key !== 'Escape' && !isSendKey(event)) return
          event.stopPropagation()
          leave()
          onClose()
        }}
      />
      <IconButton icon={X} label={`移除标记 ${number}`} onClick={onRemove} />
    </div>
  )
}

/** What lies around a mark, enlarged; a style sheet shows it while the mouse rests on the mark's name. */
function MarkPreview({ mark, marked }: { mark: ImageMark; marked: Marked }) {
  const { editor } = useAssistant()
  const size = markedSize(editor, marked)
  if (!size) return null
  const position = `${(mark.x / size.width) * 100}% ${(mark.y / size.height) * 100}%`
  const address = editor.assetUrl(marked.assetId, { width: 1024 })
  return (
    <i
      className="mark-preview"
      style={{ backgroundImage: `url("${address}")`, backgroundPosition: position }}
    />
  )
}
