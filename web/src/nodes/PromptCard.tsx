import { useEffect, useState } from 'react'
import { characterCount, cutText } from '../model/text'
import { inputValues, joinTexts } from '../model/values'
import { useGraph } from '../store/use-session'
import { TextArea } from '../ui/TextField'
import { type CardProps, useCardHost } from './card'
import './sheet.css'

const maxLength = 7000
const textInputs = ['prompt', 'text']

/** The words an AI node works with: those that arrive, else its own. */
export function PromptCard({ node, isEditable }: CardProps) {
  const { session, actions } = useCardHost()
  const arriving = useGraph(session, graph =>
    joinTexts(textInputs.flatMap(port => inputValues(graph, node.id, port))),
  )
  const stored = node.prompt ?? ''
  const [text, setText] = useState(stored)
  useEffect(() => setText(stored), [stored])
  const shown = arriving || text
  const store = () => {
    if (text !== stored) actions.update(node.id, item => ({ ...item, prompt: text }))
  }
  return (
    <div className="prompt">
      <p className="prompt-label num">
        <span>提示词</span>
        <span>{`${characterCount(shown)}/${maxLength}`}</span>
      </p>
      <TextArea
        aria-label="提示词"
        value={shown}
        readOnly={!isEditable || arriving !== ''}
        onChange={event => setText(cutText(event.target.value, maxLength))}
        onBlur={store}
      />
    </div>
  )
}
