import { createStore, type StoreApi } from 'zustand/vanilla'
import { messageOf } from '../../api/request'
import type { Editor } from '../../canvas/editor'
import { keepDraft } from '../../host/kept-drafts'
import type { Size } from '../../model/geometry/box'
import { type History, newHistory, pushState, redoState, undoState } from '../../model/history'
import type { DataflowNode, Id } from '../../model/types'
import { emptyMask, type Mask } from '../../pixels/mask'
import { measurePicture } from '../../runs/draw'
import { draftKey, keepWork, readWork } from './draft'
import { loadMask } from './mask-files'
import {
  addSelection,
  beginWork,
  type MaskWork,
  publishedOf,
  removeActive,
  withMask,
  workingSize,
} from './selections'

const undoSteps = 8

export interface MaskState {
  /** Missing until the picture has loaded. */
  source?: Size
  work?: MaskWork
  /** Of the active selection; missing while it loads. */
  steps?: History<Mask>
  /** What the draft does not hold yet. */
  unkept: MaskWork | null
  error: string
}

/** The selections on one picture while they are worked on. They are kept as a draft until they are published. */
export interface MaskWorking {
  state: StoreApi<MaskState>
  open(): Promise<void>
  /** Changes the active selection, as a step that can be undone. */
  change(mask: Mask): void
  undo(): void
  redo(): void
  activate(id: Id): void
  add(): void
  remove(): void
  keepDraft(): void
  /** Everything is published. */
  forgetDraft(): void
}

export function createMaskWorking(
  { session, assetUrl }: Editor,
  node: DataflowNode,
  sourceId: Id,
): MaskWorking {
  const state = createStore<MaskState>(() => ({ unkept: null, error: '' }))
  const { getState: get, setState: set } = state
  const key = draftKey(session.state.getState().canvasId, node.id, sourceId)

  async function maskOf({ active, selections }: MaskWork, size: Size): Promise<Mask> {
    const mask = selections.find(({ id }) => id === active)?.mask
    const published = publishedOf(node, sourceId).find(({ id }) => id === active)
    if (mask || !published) return mask ?? emptyMask(size)
    return loadMask(assetUrl(published.assetId), size, 'red')
  }

  /** Shows the active one of these selections. */
  async function show(work: MaskWork): Promise<void> {
    const { source } = get()
    if (!source) return
    set({ work, steps: undefined, error: '' })
    const isShown = () => get().work === work
    try {
      const mask = await maskOf(work, workingSize(source))
      if (isShown()) set({ steps: newHistory(mask) })
    } catch (error) {
      if (isShown()) set({ error: messageOf(error, '无法载入已保存的选区') })
    }
  }

  function change(work: MaskWork): void {
    set({ unkept: work })
    show(work)
  }

  function step(take: (steps: History<Mask>) => History<Mask>): void {
    const { steps, work } = get()
    const next = steps && take(steps)
    if (!next || !work || next === steps) return
    const changed = withMask(work, next.present)
    set({ steps: next, work: changed, unkept: changed })
  }

  return {
    state,

    async open() {
      try {
        const source = await measurePicture(assetUrl(sourceId))
        if (!source) throw new Error('无法载入原图')
        set({ source })
        const draft = await readWork(key, workingSize(source)).catch(() => undefined)
        await show(draft ?? beginWork(node, sourceId))
      } catch (error) {
        set({ error: messageOf(error, '无法载入原图') })
      }
    },

    change: mask =>
      step(steps => (mask === steps.present ? steps : pushState(steps, mask, undoSteps))),
    undo: () => step(undoState),
    redo: () => step(redoState),

    activate(active) {
      const { work } = get()
      if (work && work.active !== active) change({ ...work, active })
    },
    add() {
      const { work } = get()
      if (work) change(addSelection(work))
    },
    remove() {
      const { work } = get()
      if (work) change(removeActive(work))
    },

    keepDraft() {
      const { unkept } = get()
      if (unkept) keepWork(key, unkept)
      set({ unkept: null })
    },
    forgetDraft() {
      set({ unkept: null })
      keepDraft(key, '')
    },
  }
}
