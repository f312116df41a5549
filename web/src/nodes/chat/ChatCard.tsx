import { useEffect, useRef, useState } from 'react'
import { askAssistant } from '../../api/assistant'
import { messageOf } from '../../api/request'
import { changeNode } from '../../canvas/commands/cards'
import { useEditor } from '../../canvas/editor'
import { linkedText } from '../../model/flow/run-inputs'
import { inputAssets } from '../../model/flow/values'
import { serviceModelId } from '../../model/models/services'
import {
  addReply,
  addUserMessage,
  chatText,
  messageLength,
  type TextSource,
} from '../../model/nodes/chat'
import { cutText } from '../../model/text'
import { useGraph, useSession } from '../../store/use-session'
import { Button } from '../../ui/Button'
import { ErrorLine } from '../../ui/Field'
import { isSendKey } from '../../ui/keys'
import { TextArea } from '../../ui/TextField'
import { ChatModel } from '../ChatModel'
import type { CardProps } from '../card'
import { Choice } from '../Row'
import './chat.css'
import { Conversation } from './Conversation'

const maxImages = 8

const sources: readonly { value: TextSource; label: string }[] = [
  { value: 'linked', label: '接入文本' },
  { value: 'local', label: '输入文本' },
  { value: 'append', label: '组合文本' },
]

/** A conversation on a card. Its last answer is what the node gives on. */
export function ChatCard({ node, isEditable, isSelected }: CardProps) {
  const editor = useEditor()
  const { session, request, catalog } = editor
  const linked = useGraph(session, graph => linkedText(graph, node.id) ?? '')
  const hasCanvas = useSession(session, ({ canvasId }) => canvasId !== null)
  const [typed, setTyped] = useState('')
  const [source, setSource] = useState<TextSource>()
  const [isWaiting, setWaiting] = useState(false)
  const [error, setError] = useState('')
  const left = useRef(new AbortController())
  useEffect(() => {
    left.current = new AbortController()
    return () => left.current.abort()
  }, [])

  const send = async () => {
    const { graph, canvasId } = session.state.getState()
    const text = chatText(linked, typed, source)
    if (isWaiting || !isEditable || !canvasId) return
    if (text === undefined) return setError('请选择接入文本与输入文本的使用方式')
    const asked = addUserMessage(node.messages ?? [], text)
    if (!asked) return

    const { signal } = left.current
    setTyped('')
    setError('')
    setWaiting(true)
    changeNode(editor, node.id, item => ({ ...item, messages: asked }))
    try {
      const imageAssetIds = inputAssets(graph, node.id, 'images').slice(0, maxImages)
      const modelId = node.modelId || serviceModelId(catalog.state.getState(), 'chat')
      const turn = { messages: asked, imageAssetIds, modelId }
      const reply = await askAssistant(request, canvasId, turn, signal)
      if (signal.aborted) return
      changeNode(editor, node.id, item => ({
        ...item,
        messages: addReply(item.messages ?? [], reply),
      }))
    } catch (failure) {
      if (!signal.aborted) setError(messageOf(failure, 'AI 暂时无法回复'))
    }
    setWaiting(false)
  }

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
      <div className="chat-write">
        <TextArea
          aria-label="发送给 AI 的消息"
          placeholder="输入消息…"
          value={typed}
          readOnly={!isEditable}
          onChange={event => setTyped(cutText(event.target.value, messageLength))}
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
