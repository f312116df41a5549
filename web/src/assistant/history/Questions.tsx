import { Check } from 'lucide-react'
import { useLayoutEffect, useRef, useState } from 'react'
import { conversationOf } from '../../model/assistant/conversation'
import { cutText } from '../../model/text'
import type { AssistantMessage, AssistantQuestion } from '../../model/types'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/Button'
import { Icon } from '../../ui/Icon'
import { isSendKey, takesKeys } from '../../ui/keys'
import { TextField } from '../../ui/TextField'
import { answerQuestions } from '../send'
import { useAssistant, useAssistantState } from '../state'
import './questions.css'

const freeLength = 120

/** What the assistant wants to know before it goes on. */
export function Questions() {
  const { editor } = useAssistant()
  const last = useSession(editor.session, ({ graph }) => conversationOf(graph).at(-1))
  const isSkipped = useAssistantState(
    ({ skippedId, mode, isNewTopic, progress }) =>
      skippedId === last?.id || mode === 'discuss' || isNewTopic || progress !== '',
  )
  if (!last?.questions?.length || isSkipped) return null
  return <Asked key={last.id} message={last} questions={last.questions} />
}

/** An option may explain itself behind a colon; “16:9” has none. */
function partsOf(label: string): [string, string] {
  const at = /[：:](?!\d)/.exec(label)?.index
  return at === undefined ? [label, ''] : [label.slice(0, at), label.slice(at + 1).trim()]
}

/** Whether nobody else has the keys. Who writes or works on the canvas, or in an editor, goes on with that. */
function areKeysFree(): boolean {
  const { activeElement: held, body } = document
  const isHere = held === body || held?.closest('.assistant') != null
  return isHere && document.querySelector('[aria-modal="true"]') === null
}

interface Given {
  picked: readonly string[]
  free: string
}
const nothing: Given = { picked: [], free: '' }
const answersOf = ({ picked, free }: Given = nothing) =>
  free.trim() ? [...picked, free.trim()] : [...picked]

interface AskedProps {
  message: AssistantMessage
  questions: readonly AssistantQuestion[]
}

function Asked({ message, questions }: AskedProps) {
  const assistant = useAssistant()
  const { state } = assistant
  const [at, setAt] = useState(0)
  const [given, setGiven] = useState<Record<string, Given>>({})
  const { id, prompt, multiple, options } = questions[at]
  const { picked, free } = given[id] ?? nothing
  const isLast = at === questions.length - 1
  const hasAnswer = answersOf(given[id]).length > 0
  const isComplete = questions.every(question => answersOf(given[question.id]).length > 0)

  const give = (change: Partial<Given>) =>
    setGiven(now => ({ ...now, [id]: { picked, free, ...change } }))
  const pick = (label: string) => {
    if (!multiple) return give({ picked: picked.includes(label) ? [] : [label], free: '' })
    const others = picked.filter(item => item !== label)
    give({ picked: others.length < picked.length ? others : [...picked, label] })
  }
  const goOn = () => {
    if (!isLast) {
      if (hasAnswer) setAt(at + 1)
    } else if (isComplete) {
      const answers = questions.map(question => [question.id, answersOf(given[question.id])])
      answerQuestions(assistant, message, Object.fromEntries(answers))
    }
  }
  const section = useRef<HTMLElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each question is ready for the keys 1 to 5
  useLayoutEffect(() => {
    const { draft, heardId } = state.getState()
    const isAwaited = at > 0 || (heardId === message.id && !draft && areKeysFree())
    if (isAwaited) section.current?.querySelector('button')?.focus()
  }, [at])
  return (
    <section
      ref={section}
      className="questions"
      data-writes-on="nowhere"
      aria-label="AI 的问题"
      onKeyDown={event => {
        if (isSendKey(event)) {
          // On a button the key presses it.
          if (event.target instanceof HTMLButtonElement && !event.target.ariaPressed) return
          event.preventDefault()
          return goOn()
        }
        const option = options[Number(event.key) - 1]
        if (option && !takesKeys(event.target)) pick(option.label)
      }}
    >
      <header>
        <p>{prompt}</p>
        <span className="muted num">
          {multiple && '可多选 '}
          {questions.length > 1 && `${at + 1} / ${questions.length}`}
        </span>
      </header>
      <div>
        {options.map(({ label, recommended }, index) => {
          const [name, detail] = partsOf(label)
          const isPicked = picked.includes(label)
          return (
            <button key={label} type="button" aria-pressed={isPicked} onClick={() => pick(label)}>
              <span className="num">{isPicked ? <Icon of={Check} /> : index + 1}</span>
              <span>
                {name}
                {detail && <small className="muted">{detail}</small>}
              </span>
              {recommended && <small className="secondary">推荐</small>}
            </button>
          )
        })}
      </div>
      <TextField
        key={id}
        aria-label="其他想法或补充"
        placeholder="其他想法或补充…"
        value={free}
        onChange={event => {
          const text = cutText(event.target.value, freeLength)
          give(multiple || !text ? { free: text } : { free: text, picked: [] })
        }}
      />
      <footer className="assistant-acts">
        <Button onClick={() => state.setState({ skippedId: message.id })}>跳过问题</Button>
        <span />
        {at > 0 && <Button onClick={() => setAt(at - 1)}>上一题</Button>}
        {isLast ? (
          <Button key="answer" kind="seal" disabled={!isComplete} onClick={goOn}>
            提交回答
          </Button>
        ) : (
          <Button kind="outline" disabled={!hasAnswer} onClick={goOn}>
            下一题
          </Button>
        )}
      </footer>
    </section>
  )
}
