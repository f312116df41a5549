import { Play, Volume2 } from 'lucide-react'
import { memo, useEffect, useState } from 'react'
import { focusNodes } from '../../canvas/view-commands'
import { madeOf } from '../../model/assistant/closing'
import { conversationOf, questionBefore } from '../../model/assistant/conversation'
import { readableWish } from '../../model/assistant/marked-edit'
import { nodeImages, pictureInputs } from '../../model/assistant/references'
import { indexOf } from '../../model/flow/graph-index'
import { hasPicture } from '../../model/nodes/kinds'
import { characterCount } from '../../model/text'
import type { AssistantMessage, Id } from '../../model/types'
import { useGraph } from '../../store/use-session'
import { Button } from '../../ui/Button'
import { Icon } from '../../ui/Icon'
import { Menu } from '../../ui/Menu'
import { Reply } from '../../ui/Reply'
import { referToPicture, showOnTop } from '../references'
import { draftRoom } from '../send'
import { type Assistant, useAssistant } from '../state'
import './message.css'
import { Plan } from './Plan'

/** One message of the conversation. It is drawn again only when it changes. */
export const Message = memo(function Message({ message }: { message: AssistantMessage }) {
  const { role, content, selectedAnswers, plan, references } = message
  const isUser = role === 'user'
  const text = isUser ? readableWish(content) : content
  return (
    <article className={isUser ? 'wish' : 'answer'} data-message={message.id}>
      {selectedAnswers ? (
        <Answers message={message} />
      ) : isUser ? (
        <p>{text}</p>
      ) : (
        <Reply>{text}</Reply>
      )}
      {isUser && !selectedAnswers && <Attached assetIds={references?.assetIds ?? []} />}
      {!isUser && <Results message={message} />}
      {plan && <Plan message={message} />}
      <MessageTools content={text} />
    </article>
  )
})

/** What the user picked when the assistant asked back. */
function Answers({ message: { content } }: { message: AssistantMessage }) {
  return (
    <>
      <p className="muted">已确认的选择</p>
      <p>{content}</p>
    </>
  )
}

/** The pictures that went with a wish. */
function Attached({ assetIds }: { assetIds: readonly Id[] }) {
  const { editor } = useAssistant()
  if (assetIds.length === 0) return null
  return (
    <div className="attached">
      {assetIds.map((assetId, at) => (
        <figure key={assetId}>
          <img src={editor.assetUrl(assetId, { width: 256 })} alt="" loading="lazy" />
          <figcaption className="num">参考图 {at + 1}</figcaption>
        </figure>
      ))}
    </div>
  )
}

/** The card that shows a picture now: one of the turn, or another one on whose pictures it was put. */
function cardOf({ editor }: Assistant, nodeIds: readonly Id[], assetId: Id): Id | undefined {
  const { graph } = editor.session.state.getState()
  const cards = graph.nodes.filter(node => nodeImages(graph, node).includes(assetId))
  const ofTurn = cards.filter(({ id }) => nodeIds.includes(id))
  const card = [...ofTurn, ...cards].find(({ kind }) => hasPicture(kind)) ?? ofTurn[0]
  return card?.id
}

/** What a turn has made, with the way to it and on from it. */
function Results({ message }: { message: AssistantMessage }) {
  const assistant = useAssistant()
  const { editor } = assistant
  const { id, nodeIds = [], references } = message
  const { pictures, media } = useGraph(editor.session, graph => madeOf(graph, message))
  // A plan that is done has a closing word with its results, and one that was stopped may have brought nothing yet.
  const isClosed = message.plan?.steps.every(
    ({ status }) => status !== 'failed' && status !== 'stopped',
  )
  const hasNone = isClosed || (message.plan && pictures.length + media.length === 0)
  if (nodeIds.length === 0 || hasNone) return null

  const focus = (ids: readonly Id[]) => {
    const { nodes } = indexOf(editor.session.state.getState().graph)
    const present = ids.filter(item => nodes.has(item))
    if (present.length === 0) return editor.notify('结果已不在画布中')
    editor.select(present)
    focusNodes(editor, present)
  }
  const shown = references?.selectedNodeIds ?? []
  const focusAll = () => {
    const cards = pictures.flatMap(assetId => cardOf(assistant, nodeIds, assetId) ?? [])
    focus([...(shown.length > 0 ? shown : nodeIds), ...cards])
  }
  const act = (assetId: Id, use: (card: Id) => void) => {
    const card = cardOf(assistant, nodeIds, assetId)
    if (card) use(card)
    else editor.notify('结果已不在画布中')
  }
  const entriesOf = (assetId: Id) => {
    const { graph } = editor.session.state.getState()
    const used = graph.links
      .filter(({ to }) => nodeIds.includes(to.nodeId) && pictureInputs.includes(to.portId))
      .flatMap(({ from }) => indexOf(graph).nodes.get(from.nodeId) ?? [])
      .flatMap(card => nodeImages(graph, card))
    const wish = questionBefore(conversationOf(graph), id)
    // A picture that went along need not have been used.
    const original = wish?.references?.assetIds?.find(sent => used.includes(sent)) ?? used[0]
    const compare = (card: Id) => {
      if (!original) return
      const source = { assetId: original, label: '原图' }
      editor.open({ what: 'compared', id: card, source, result: { assetId, label: '生成结果' } })
    }
    return [
      {
        label: '继续编辑',
        title: '加入对话并继续编辑',
        onChoose: () =>
          act(assetId, card => referToPicture(assistant, card, assetId, { isOnly: true })),
      },
      ...(original && original !== assetId
        ? [{ label: '与原图对比', onChoose: () => act(assetId, compare) }]
        : []),
      {
        label: '在画布中查看',
        onChoose: () =>
          act(assetId, card => {
            showOnTop(assistant, card, assetId)
            focus([card])
          }),
      },
    ]
  }
  return (
    <div className="made">
      {pictures.map((assetId, at) => (
        <Menu key={assetId} label={`结果 ${at + 1}`} entries={entriesOf(assetId)}>
          {trigger => (
            <button type="button" {...trigger} aria-label={`结果 ${at + 1}`}>
              <img src={editor.assetUrl(assetId, { width: 256 })} alt="" loading="lazy" />
            </button>
          )}
        </Menu>
      ))}
      {media.map(({ assetId, nodeId, isFilm }) => (
        <button
          key={nodeId}
          type="button"
          className="made-medium"
          aria-label={isFilm ? '查看视频' : '查看音频'}
          title={isFilm ? '查看视频' : '查看音频'}
          onClick={() => focus([nodeId])}
        >
          {isFilm && <img src={editor.assetUrl(assetId, { cover: true })} alt="" loading="lazy" />}
          <Icon of={isFilm ? Play : Volume2} />
        </button>
      ))}
      <Button onClick={focusAll}>查看结果</Button>
    </div>
  )
}

const copiedFor = 1500

function MessageTools({ content }: { content: string }) {
  const assistant = useAssistant()
  const { editor, state } = assistant
  const [isCopied, setCopied] = useState(false)
  useEffect(() => {
    if (!isCopied) return
    const timer = setTimeout(() => setCopied(false), copiedFor)
    return () => clearTimeout(timer)
  }, [isCopied])
  const copy = () =>
    navigator.clipboard.writeText(content).then(
      () => setCopied(true),
      () => editor.notify('复制失败，请选中文字后手动复制。'),
    )
  const take = () => {
    const { draft } = state.getState()
    const text = draft ? `${draft}\n${content}` : content
    if (characterCount(text) > draftRoom(assistant)) editor.notify('内容过长，请先缩短草稿。')
    else state.setState({ draft: text })
  }
  return (
    <div className="message-tools">
      <Button onClick={copy}>{isCopied ? '已复制' : '复制'}</Button>
      <Button onClick={take}>放入输入框</Button>
    </div>
  )
}
