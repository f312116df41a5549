import { useState } from 'react'
import { maxImages, sendMessage } from '../../canvas/commands/chat'
import { useBusy, useEditor } from '../../canvas/editor'
import { keepDraft, readDraft } from '../../host/kept-drafts'
import { linkedText } from '../../model/flow/run-inputs'
import { inputAssets } from '../../model/flow/values'
import { chatText, type TextSource } from '../../model/nodes/chat'
import type { Id } from '../../model/types'
import { useGraph, useSession } from '../../store/use-session'
import { Button } from '../../ui/Button'
import { ErrorLine } from '../../ui/Field'
import { isSendKey } from '../../ui/keys'
import { TextArea } from '../../ui/TextField'
import { useDraft } from '../../ui/use-draft'
import { ChatModel } from '../ChatModel'
import type { CardProps } from '../card'
import { keptText } from '../kept-text'
import { Choice } from '../Row'
import './chat.css'
import { Conversation } from './Conversation'

const sources: readonly { value: TextSource; label: string }[] = [
  { value: 'linked', label: '接入文本' },
  { value: 'local', label: '输入文本' },
  { value: 'append', label: '组合文本' },
]

/** A conversation on a card. Its last answer is what the node gives on. */
export function ChatCard({ node, isEditable, isSelected }: CardProps) {
  const editor = useEditor()
  const { session } = editor
  const linked = useGraph(session, graph => linkedText(graph, node.id) ?? '')
  const hasCanvas = useSession(session, ({ canvasId }) => canvasId !== null)
  const { typed, write, leave, clear } = useMessage(node.id)
  const [source, setSource] = useState<TextSource>()
  const isWaiting = useBusy(node) === 'waiting'
  const [error, setError] = useState('')

  const send = async () => {
    const text = chatText(linked, typed, source)
    if (isWaiting || !isEditable || !hasCanvas) return
    if (text === undefined) return setError('请选择接入文本与输入文本的使用方式')
    if (!text.trim()) return
    // What was typed beside a wired text stays when that text alone goes out.
    if (!linked || source !== 'linked') clear()
    setError('')
    setError(await sendMessage(editor, node.id, text))
  }

  const sendAgain = async () => {
    setError('')
    setError(await sendMessage(editor, node.id))
  }

  const isUnanswered = !isWaiting && node.messages?.at(-1)?.role === 'user'
  const hasText = linked.trim() !== '' || typed.trim() !== ''
  return (
    <div className="ticket">
      <ChatModel node={node} isEditable={isEditable} />
      {linked && (
        <Choice
          label="文本来源"
          name="对话文本来源"
          options={sources}
          value={source ?? ''}
          placeholder="请选择文本来源"
          onChange={value => setSource(value as TextSource)}
        />
      )}
      <Conversation messages={node.messages ?? []} isWaiting={isWaiting} />
      <ErrorLine>{error}</ErrorLine>
      <LeftOut nodeId={node.id} />
      <div className="chat-write" data-writes-on="nowhere">
        {isUnanswered && isEditable && hasCanvas && (
          <Button kind="outline" title="把最后一条消息再发送一次" onClick={sendAgain}>
            重新发送
          </Button>
        )}
        <TextArea
          aria-label="发送给 AI 的消息"
          placeholder="输入消息…"
          value={typed}
          readOnly={!isEditable}
          onChange={event => write(keptText(editor, event.target.value))}
          onBlur={leave}
          onKeyDown={event => {
            if (!isSendKey(event)) return
            event.preventDefault()
            send()
          }}
        />
        <Button
          kind={isSelected && hasText ? 'seal' : 'outline'}
          busy={isWaiting}
          disabled={!isWaiting && !(isEditable && hasCanvas && hasText)}
          onClick={send}
        >
          {isWaiting ? '生成中' : '发送'}
        </Button>
      </div>
    </div>
  )
}

/** The wired pictures that do not go with a message. */
function LeftOut({ nodeId }: { nodeId: Id }) {
  const { session, assetUrl } = useEditor()
  const images = useGraph(session, graph => inputAssets(graph, nodeId, 'images').slice(maxImages))
  if (images.length === 0) return null
  return (
    <div className="chat-left-out">
      <p className="ticket-hint">
        最多发送 {maxImages} 张图片，以下 {images.length} 张不会发送：
      </p>
      {images.map(assetId => (
        <img key={assetId} src={assetUrl(assetId, { width: 128 })} alt="" loading="lazy" />
      ))}
    </div>
  )
}

/** The message that is being written. Until it is sent it is no part of the canvas, so the browser keeps it. */
function useMessage(nodeId: Id) {
  const { session } = useEditor()
  const key = () => `lumetra-message:${session.state.getState().canvasId}:${nodeId}`
  const [kept, setKept] = useState(() => readDraft(key()) ?? '')
  const keep = (text: string) => {
    setKept(text)
    keepDraft(key(), text)
  }
  const { text, setText, leave, discard } = useDraft(kept, keep)
  return {
    typed: text,
    write: setText,
    leave,
    clear() {
      discard()
      keep('')
    },
  }
}
