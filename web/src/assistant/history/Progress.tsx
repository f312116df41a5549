import { LoaderCircle } from 'lucide-react'
import { Button } from '../../ui/Button'
import { ErrorLine } from '../../ui/Field'
import { Icon } from '../../ui/Icon'
import { retry } from '../send'
import { useAssistant, useAssistantState } from '../state'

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
      </p>
    )
  }
  if (!failure) return null
  return (
    <div className="assistant-status">
      <ErrorLine>{failure.text}</ErrorLine>
      {failure.retry && <Button onClick={() => retry(assistant)}>重试</Button>}
    </div>
  )
}
