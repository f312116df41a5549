import { Check, CircleAlert, LoaderCircle } from 'lucide-react'
import { graphKey } from '../../model/assistant/graph-key'
import { isRunStep, planStatus } from '../../model/assistant/plan'
import { isDestructive } from '../../model/assistant/reply'
import { formatYuan, perLayer } from '../../model/price'
import type { AssistantMessage } from '../../model/types'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/Button'
import { ErrorLine } from '../../ui/Field'
import { Icon } from '../../ui/Icon'
import { useIsFresh } from '../../ui/use-fresh'
import { type Approval, useAssistant, useAssistantState } from '../state'
import { approve } from '../turn'
import './plan.css'

const quoteNote = '仅估算本次生成，按本地设置的价格计算，不含对话费用。实际扣费以服务商为准。'

const statusIcons = { done: Check, running: LoaderCircle, failed: CircleAlert } as const

/** What the assistant does or wants to do, step by step; with the price and the decision while it waits for one. */
export function Plan({ message }: { message: AssistantMessage }) {
  const approval = useAssistantState(now =>
    now.approval?.messageId === message.id ? now.approval : null,
  )
  const isActive = useAssistantState(
    ({ progress, heardId }) => progress !== '' && heardId === message.id,
  )
  // The line below the conversation tells why, until the next wish or start.
  const isTold = useAssistantState(
    ({ failure, heardId }) => failure !== null && heardId === message.id,
  )
  const { plan } = message
  if (!plan) return null
  return (
    <section className="plan" aria-label={plan.title}>
      <header>
        <h3>{plan.title}</h3>
        <span>{planStatus(plan, { isAwaiting: approval !== null, isActive })}</span>
      </header>
      <ol>
        {plan.steps.map((step, at) => {
          const [label, ...request] = step.label.split('\n')
          // Nobody works any more on a plan that was left in the middle.
          const status = step.status === 'running' && !isActive ? 'stopped' : step.status
          const icon = statusIcons[status as keyof typeof statusIcons]
          return (
            <li key={step.id} data-status={status}>
              <span className="num">
                {icon ? (
                  <Icon of={icon} className={status === 'running' ? 'spin' : undefined} />
                ) : (
                  at + 1
                )}
              </span>
              <div>
                <p className={isRunStep(step.id) ? 'num' : undefined}>{label}</p>
                {request.length > 0 && <p className="muted">{request.join('\n')}</p>}
                {status === 'failed' && step.reason && !isTold && (
                  <p className="wrong">{step.reason}</p>
                )}
              </div>
              {status === 'running' && <span className="secondary">进行中</span>}
            </li>
          )
        })}
      </ol>
      {approval && <Decision approval={approval} />}
    </section>
  )
}

/** Whether the plan is one picture that the price alone describes. */
export const isCompact = ({ reply, turn }: Approval): boolean =>
  reply.run.length === 1 && !turn.message.references?.review && !isDestructive(reply)

/** The price of a plan, and whether to go on. */
export function Decision({ approval, compact }: { approval: Approval; compact?: boolean }) {
  const assistant = useAssistant()
  const { editor, state } = assistant
  const { quote, turn, key, nodeIds } = approval
  const isDrafting = useAssistantState(
    ({ draft, added, chosenModels }) =>
      draft.trim() !== '' || added.length > 0 || Object.values(chosenModels).some(Boolean),
  )
  const isMarked = turn.message.references?.markedEdit !== undefined
  const hasChanged = useSession(
    editor.session,
    ({ graph }) => isMarked && graphKey(graph, nodeIds) !== key,
  )
  const isFresh = useIsFresh(approval.messageId)
  const [sum] = quote.amount.split('¥').slice(-1)
  const isPriced = quote.amount.includes('¥')
  return (
    <div className="decision">
      {quote.runs.length > 0 && (
        <dl title={quoteNote}>
          {quote.runs.map(({ label, cost, isPerLayer }, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the runs of a quote never change
            <div key={at}>
              <dt className="num">{label}</dt>
              <dd className="num">
                {cost === null ? '—' : formatYuan(cost) + (isPerLayer ? perLayer : '')}
              </dd>
            </div>
          ))}
          <div>
            <dt>{isPriced ? quote.amount.slice(0, -sum.length - 1).trim() : '预计'}</dt>
            <dd className="num">{isPriced ? `¥${sum}` : quote.amount}</dd>
          </div>
        </dl>
      )}
      <ErrorLine>{hasChanged && '改图内容已变化，请重新发送要求。'}</ErrorLine>
      <footer className="assistant-acts">
        <Button onClick={() => state.setState({ approval: null, heardId: null })}>取消</Button>
        <span />
        {compact ? (
          <Button kind="outline" onClick={() => state.setState({ isOpen: true })}>
            详情
          </Button>
        ) : (
          <Button
            kind="outline"
            onClick={event =>
              event.currentTarget
                .closest('.assistant')
                ?.querySelector<HTMLElement>('.composer > textarea')
                ?.focus()
            }
          >
            修改要求
          </Button>
        )}
        <Button
          kind="seal"
          held={isFresh}
          disabled={isDrafting || hasChanged}
          title={isDrafting ? '请先发送修改要求或清空草稿' : undefined}
          onClick={() => approve(assistant)}
        >
          {compact ? '确认生成' : '执行计划'}
        </Button>
      </footer>
    </div>
  )
}
