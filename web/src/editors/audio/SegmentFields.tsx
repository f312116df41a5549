import { useState } from 'react'
import { clamp } from '../../model/limits'
import {
  heardFades,
  keptLength,
  segmentLength,
  setFades,
  shortestKept,
} from '../../model/media/audio-edit'
import type { AudioDraft } from '../../model/media/audio-timeline'
import { moveEdge, type RangeEdge } from '../../model/media/clip-range'
import { Field } from '../../ui/Field'
import { TextField } from '../../ui/TextField'
import type { DraftHistory } from './use-draft-history'

interface Props {
  draft: AudioDraft
  history: DraftHistory
  selected: number
}

/** The figures behind the timeline: what is kept, and the fades of the selected segment. */
export function SegmentFields({ draft, history, selected }: Props) {
  const { edit } = draft
  const segment = edit.segments[selected]
  const duration = keptLength(edit)
  const length = segmentLength(segment)
  const { fadeIn, fadeOut } = heardFades(segment)

  const edge = (name: RangeEdge) => ({
    value: draft[name],
    step: 0.01,
    change: (value: number) => ({
      ...draft,
      ...moveEdge(draft, name, value, duration, shortestKept),
    }),
  })
  const fades = (change: (value: number) => [number, number]) => ({
    step: 0.1,
    change: (value: number) => ({
      ...draft,
      edit: setFades(edit, selected, ...change(clamp(value, 0, length))),
    }),
  })
  return (
    <div className="audio-fields">
      <Seconds label="入点" history={history} {...edge('start')} />
      <Seconds label="出点" history={history} {...edge('end')} />
      <div className="field">
        <p className="muted">保留时长</p>
        <output className="num">{shown(draft.end - draft.start)} 秒</output>
      </div>
      <Seconds
        label="淡入"
        history={history}
        value={fadeIn}
        {...fades(value => [value, fadeOut])}
      />
      <Seconds
        label="淡出"
        history={history}
        value={fadeOut}
        {...fades(value => [fadeIn, value])}
      />
    </div>
  )
}

const shown = (seconds: number) => String(Math.round(seconds * 100) / 100)

interface SecondsProps {
  label: string
  value: number
  step: number
  change: (value: number) => AudioDraft
  history: DraftHistory
}

/** What is typed shows at once, and becomes a step when the field is left. */
function Seconds({ label, value, step, change, history }: SecondsProps) {
  const [typed, setTyped] = useState<string | null>(null)
  const leave = () => {
    if (typed !== null && history.draft) history.keep(history.draft)
    setTyped(null)
  }
  return (
    <Field label={label}>
      {control => (
        <TextField
          {...control}
          type="number"
          className="num"
          min={0}
          step={step}
          value={typed ?? shown(value)}
          onChange={event => {
            setTyped(event.target.value)
            const { valueAsNumber } = event.target
            if (Number.isFinite(valueAsNumber)) history.show(change(valueAsNumber))
          }}
          onBlur={leave}
          onKeyDown={event => {
            // Ctrl+Z takes it back, for which it has to be a step.
            const isUndo = (event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 'z'
            if (event.key === 'Enter' || isUndo) leave()
          }}
        />
      )}
    </Field>
  )
}
