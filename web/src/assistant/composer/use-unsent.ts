import { useEffect, useRef } from 'react'
import { useEditorState } from '../../canvas/editor'
import { keepDraft, readDraft } from '../../host/kept-drafts'
import type { Pointed } from '../../model/assistant/meant-cards'
import { keptSelection } from '../../model/flow/selection'
import type { Id } from '../../model/types'
import { useSession } from '../../store/use-session'
import { useAutosave } from '../../ui/use-autosave'
import { type Assistant, useAssistantState } from '../state'

const restTime = 800

const draftKey = (canvasId: string) => `lumetra-message:${canvasId}`
const pointedKey = (canvasId: string) => `lumetra-pointed:${canvasId}`

interface KeptPointed extends Pointed {
  selection: readonly Id[]
}

function keep({ editor, state }: Assistant, canvasId: string, draft: string): void {
  const { added, explicit, picked, hasSelected, isNewTopic, leftSelected } = state.getState()
  const selection = leftSelected.length > 0 ? leftSelected : [...editor.state.getState().selection]
  const pointed: KeptPointed = { selection, added, explicit, picked, hasSelected, isNewTopic }
  keepDraft(draftKey(canvasId), draft)
  keepDraft(pointedKey(canvasId), draft && JSON.stringify({ ...pointed, text: draft }))
}

/** Nothing where other words stand by now: an older version of the program keeps these alone. */
function readPointed(canvasId: string): Partial<KeptPointed> {
  try {
    const { text, ...pointed } = JSON.parse(readDraft(pointedKey(canvasId)) ?? '{}')
    return text === readDraft(draftKey(canvasId)) ? pointed : {}
  } catch {
    return {}
  }
}

function bringBack({ state }: Assistant, canvasId: string): void {
  const draft = readDraft(draftKey(canvasId))
  if (!draft || state.getState().draft) return
  const { selection: leftSelected = [], ...pointed } = readPointed(canvasId)
  state.setState({ draft, leftSelected, ...pointed })
}

/** Selects again what was selected for the draft, now that the user goes on with it. */
export function selectLeft({ editor, state }: Assistant): void {
  const { leftSelected, hasSelected, picked } = state.getState()
  if (leftSelected.length === 0) return
  const { graph } = editor.session.state.getState()
  editor.select(keptSelection(graph, new Set(leftSelected)))
  // He has selected nothing else by this.
  state.setState({ leftSelected: [], hasSelected, picked })
}

/**
 * What is written but not sent is no part of the canvas, so the browser keeps it, with the cards that go along: without its
 * picture a wish would draw something else.
 */
export function useUnsent(assistant: Assistant): void {
  /** A canvas that is only made by the first message has no id yet. */
  const canvasId = useSession(
    assistant.editor.session,
    now => now.canvasId ?? (now.opening ? null : 'new'),
  )
  const draft = useAssistantState(now => now.draft)
  const last = useRef(canvasId)
  const kept = useRef<{ canvasId: string; draft: string } | null>(null)
  useEffect(() => {
    if (!canvasId) return
    bringBack(assistant, canvasId)
    // What was written before the canvas was made has come along.
    if (last.current === 'new' && canvasId !== 'new') keep(assistant, 'new', '')
    last.current = canvasId
  }, [canvasId, assistant])
  const selected = useEditorState(({ selection }) => [...selection].join())
  const isKept = kept.current?.canvasId === canvasId && kept.current?.draft === draft
  // As long as something is written, other cards may still be selected for it.
  useAutosave(
    canvasId && (draft || !isKept) ? draft && `${selected} ${draft}` : null,
    () => {
      if (!canvasId) return
      kept.current = { canvasId, draft }
      keep(assistant, canvasId, draft)
    },
    restTime,
  )
}
