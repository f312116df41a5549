import { LoaderCircle } from 'lucide-react'
import { focusNodes } from '../../canvas/view-commands'
import { settingsAddress } from '../../host/addresses'
import { indexOf } from '../../model/flow/graph-index'
import { serviceModelId } from '../../model/models/services'
import { useSession } from '../../store/use-session'
import { Button, ButtonLink } from '../../ui/Button'
import { ErrorLine } from '../../ui/Field'
import { Icon } from '../../ui/Icon'
import { Link } from '../../ui/Link'
import { retry } from '../send'
import { type Assistant, useAssistant, useAssistantState } from '../state'
import { useCatalog } from '../use-catalog'

/** What the turn under way does, or how the last one failed. */
export function Progress() {
  const assistant = useAssistant()
  const progress = useAssistantState(now => now.progress)
  const failure = useAssistantState(now => now.failure)
  const catalog = useCatalog()
  const isNothingConnected = catalog.models.length === 0
  if (progress) {
    return (
      <p className="assistant-status" role="status">
        <Icon of={LoaderCircle} className="spin" />
        <span className="clip">{progress}</span>
        <FindNode />
      </p>
    )
  }
  if (!failure) return null
  // Who has chosen models for pictures alone doesn't know that wishes need one that talks.
  if (failure.isUnset && (isNothingConnected || !serviceModelId(catalog, 'chat'))) {
    return (
      <div className="assistant-status">
        <p>
          {isNothingConnected
            ? '还没有可用的 AI 服务。连接以后，这句话会在输入框里等你。'
            : '还缺一个对话模型来理解这句话。请点服务商的“获取模型”，添加一个，例如 GPT 或 DeepSeek；已经添加的，请在「模型」里启用。'}
        </p>
        <ButtonLink
          kind="outline"
          href={settingsAddress('providers')}
          before={() => keepWish(assistant)}
        >
          {isNothingConnected ? '去连接' : '去添加'}
        </ButtonLink>
      </div>
    )
  }
  return (
    <div className="assistant-status">
      <ErrorLine>{failure.text}</ErrorLine>
      <FindNode />
      {failure.isUnset && (
        <Link href={settingsAddress('models')} before={() => keepWish(assistant)}>
          前往“模型与服务”
        </Link>
      )}
      {failure.retry && <Button onClick={() => retry(assistant)}>重试</Button>}
    </div>
  )
}

/** Puts the wish that nobody could answer into the field again, where it waits for the user's return. */
async function keepWish({ state }: Assistant): Promise<void> {
  const { failure, draft } = state.getState()
  const message = failure?.retry?.message
  if (!draft && message) {
    const { selectedNodeIds = [], addedNodeIds: added = [] } = message.references ?? {}
    const leftSelected = selectedNodeIds.filter(id => !added.includes(id))
    state.setState({ draft: message.content, added, leftSelected })
  }
  // The field keeps what it has shown.
  await new Promise(requestAnimationFrame)
}

/** The way to the node that the turn runs or has stopped at. */
function FindNode() {
  const { editor } = useAssistant()
  const nodeId = useAssistantState(now => now.nodeId)
  const isThere = useSession(editor.session, ({ graph }) => indexOf(graph).nodes.has(nodeId ?? ''))
  if (!nodeId || !isThere) return null
  return <Button onClick={() => focusNodes(editor, [nodeId])}>定位</Button>
}
