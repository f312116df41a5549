import { useState } from 'react'
import { conversationOf } from '../../model/assistant/conversation'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/Button'
import { classes } from '../../ui/classes'
import { useAssistant, useAssistantState } from '../state'
import './latest.css'
import { Message } from './Message'
import { Decision, isCompact } from './Plan'
import { Progress } from './Progress'

/** What was said last, above the bar. */
export function Latest() {
  const { editor } = useAssistant()
  const last = useSession(editor.session, ({ graph }) => conversationOf(graph).at(-1))
  const before = useSession(editor.session, ({ graph }) => conversationOf(graph).at(-2))
  const heardId = useAssistantState(now => now.heardId)
  const approval = useAssistantState(now => now.approval)
  const hasStatus = useAssistantState(({ progress, failure }) => Boolean(progress || failure))
  const [foldedId, setFoldedId] = useState<string>()
  const isNew = last?.role === 'assistant' && last.id === heardId && !last.questions
  const isFolded = last?.id === foldedId
  // What a plan has said may still be to do, as in “回复继续”: its closing word must not cover it.
  const said = last?.nodeIds && before?.plan ? `${before.content}\n\n` : ''

  if (!isNew && !hasStatus) return null
  const isBrief = approval !== null && approval.messageId === last?.id && isCompact(approval)
  return (
    <div className={classes('latest', said && 'is-done')} data-keys="stage">
      {isNew && (
        <div className={classes('latest-answer', isFolded && 'is-folded')}>
          {!isBrief && (
            <Button onClick={() => setFoldedId(isFolded ? undefined : last.id)}>
              {isFolded ? '展开' : '收起回复'}
            </Button>
          )}
          {isFolded || isBrief ? (
            <p className="clip">{last.content}</p>
          ) : (
            <Message message={said ? { ...last, content: said + last.content } : last} />
          )}
        </div>
      )}
      {isBrief && <Decision approval={approval} compact />}
      <Progress />
    </div>
  )
}
