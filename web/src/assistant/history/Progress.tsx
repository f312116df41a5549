import { LoaderCircle } from 'lucide-react'
import { focusNodes } from '../../canvas/view-commands'
import { settingsAddress } from '../../host/addresses'
import { indexOf } from '../../model/flow/graph-index'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/Button'
import { ErrorLine } from '../../ui/Field'
import { Icon } from '../../ui/Icon'
import { Link } from '../../ui/Link'
import { retry } from '../send'
import { type Assistant, useAssistant, useAssistantState } from '../state'

/** What the turn under way does, or how the last one failed. */
export function Progress() {
  const assistant = useAssistant()
  const progress = useAssistantState(now => now.progress)
  const failure = useAssistantState(now => now.failure)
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
  state.setState({ draft: draft || failure?.retry?.message.content || '' })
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
