import { X } from 'lucide-react'
import { useLayoutEffect, useRef, useState } from 'react'
import { mentionAt } from '../../model/assistant/mentions'
import { cutText } from '../../model/text'
import { useSession } from '../../store/use-session'
import { Icon } from '../../ui/Icon'
import { isSendKey } from '../../ui/keys'
import { draftRoom, send } from '../send'
import { useAssistant, useAssistantState } from '../state'
import { useMarked, useReferences } from '../use-references'
import { Attachments } from './Attachments'
import { addPictures } from './add-pictures'
import './composer.css'
import { Marks } from './Marks'
import { Mentions, type MentionsKeys } from './Mentions'
import { Toolbar } from './Toolbar'
import { selectLeft, useUnsent } from './use-unsent'

/** Where the next message is written, with everything that goes along. */
export function Composer() {
  const assistant = useAssistant()
  const { editor, state } = assistant
  const draft = useAssistantState(now => now.draft)
  const isNewTopic = useAssistantState(now => now.isNewTopic)
  const placeholder = usePlaceholder()
  const isReadOnly = useSession(editor.session, ({ editable }) => !editable)
  const box = useRef<HTMLDivElement>(null)
  const field = useRef<HTMLTextAreaElement>(null)
  const mentions = useRef<MentionsKeys>(null)
  const [cursor, setCursor] = useState<number | null>(null)
  const mention = cursor === null ? undefined : mentionAt(draft, cursor)
  useUnsent(assistant)
  /** Where the next text puts the caret when it was not typed. */
  const caret = useRef<number | null>(null)
  useLayoutEffect(() => {
    fitHeight(field.current, draft)
    if (caret.current === null) return
    field.current?.focus()
    field.current?.setSelectionRange(caret.current, caret.current)
    setCursor(caret.current)
    caret.current = null
  }, [draft])

  const write = (text: string) => {
    // Marks may have taken some of the room since; what is there already is never cut.
    const room = Math.max(draftRoom(assistant), draft.length)
    const kept = cutText(text, room)
    if (kept !== text) editor.notify(`一条消息最多 ${room} 字，超出的部分没有放入。`)
    state.setState({ draft: kept })
  }
  const writeAt = (text: string, at: number) => {
    caret.current = at
    write(text)
  }
  const beginMention = () => {
    const at = field.current?.selectionStart ?? draft.length
    const sign = mentionAt(`${draft.slice(0, at)}@`, at + 1) ? '@' : ' @'
    writeAt(draft.slice(0, at) + sign + draft.slice(at), at + sign.length)
  }
  const takeFiles = (event: React.SyntheticEvent, { files }: DataTransfer) => {
    event.stopPropagation()
    if (files.length === 0) return
    event.preventDefault()
    addPictures(assistant, [...files])
  }
  return (
    <div
      ref={box}
      className="composer"
      onPaste={event => {
        if (hasWords(event.clipboardData)) event.stopPropagation()
        else takeFiles(event, event.clipboardData)
      }}
      onDragOver={event => {
        event.stopPropagation()
        event.preventDefault()
      }}
      onDrop={event => takeFiles(event, event.dataTransfer)}
    >
      {isNewTopic && (
        <div className="assistant-chips">
          <span className="assistant-chip">
            新话题
            <button
              type="button"
              aria-label="取消新话题"
              onClick={() => state.setState({ isNewTopic: false })}
            >
              <Icon of={X} />
            </button>
          </span>
        </div>
      )}
      <Attachments />
      <textarea
        ref={field}
        rows={1}
        aria-label="告诉 AI 要在画布上做什么"
        aria-autocomplete="list"
        placeholder={placeholder}
        value={draft}
        readOnly={isReadOnly}
        spellCheck={false}
        onChange={event => {
          caret.current = null
          write(event.target.value)
          setCursor(event.target.selectionStart)
        }}
        onFocus={() => selectLeft(assistant)}
        onSelect={event => setCursor(event.currentTarget.selectionStart)}
        onKeyDown={event => {
          if (mention && mentions.current?.take(event)) return
          if (!isSendKey(event)) return
          event.preventDefault()
          send(assistant)
        }}
      />
      <Marks />
      <Toolbar onMention={beginMention} />
      <Mentions
        ref={mentions}
        anchor={box}
        query={mention?.query}
        onClose={() => setCursor(null)}
        onChosen={() => {
          if (!mention || cursor === null) return
          writeAt(draft.slice(0, mention.start) + draft.slice(cursor), mention.start)
        }}
      />
    </div>
  )
}

/** Office programs put a picture beside the words that they copy; beside copied files stand only their names. */
function hasWords(clipboard: DataTransfer): boolean {
  const text = clipboard.getData('text/plain')
  return ![...clipboard.files].every(({ name }) => text === '' || text.includes(name))
}

/** A field as high as its text, up to a third of the window. */
function fitHeight(field: HTMLTextAreaElement | null, text: string): void {
  if (!field) return
  field.style.height = ''
  if (text) field.style.height = `${field.scrollHeight}px`
}

function usePlaceholder(): string {
  const { images } = useReferences('')
  const isMarking = useMarked() !== undefined
  const isBusy = useAssistantState(({ progress }) => progress !== '')
  const isAwaiting = useAssistantState(({ approval }) => approval !== null)
  const isNewTopic = useAssistantState(now => now.isNewTopic)
  const mode = useAssistantState(now => now.mode)
  const media = useAssistantState(now => now.media)
  if (isBusy) return '起草下一条消息…'
  if (isAwaiting) return '补充修改要求，或点击上方按钮确认…'
  if (mode === 'discuss') return '问问设计思路，@ 引用素材…'
  if (isNewTopic) return '开始新话题…'
  if (mode === 'plan') return '描述目标，先看方案再执行…'
  if (media === 'video' && !isMarking) return '描述视频画面、动作或镜头…'
  if (images.length > 0) return '想怎么改这张图？'
  return '描述你的想法，@ 引用画布或模型…'
}
