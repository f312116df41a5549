import { useState } from 'react'
import { batchLibraryItems } from '../api/library'
import { type BatchAction, type BatchOutcome, batchOutcome } from '../model/library/batch'
import { maxSelected, type SharedItem } from '../model/library/items'
import type { Actions } from '../ui/use-actions'

/** What the user is asked about before several items are changed. */
export interface Question {
  action: BatchAction
  items: readonly SharedItem[]
  /** It is the item that is open, not the selection. */
  isOpenItem: boolean
}

export interface Managing {
  isOn: boolean
  /** Shows those in "最近删除". */
  isDeletedView: boolean
  selected: ReadonlyMap<string, SharedItem>
  isFull: boolean
  failures: BatchOutcome['failures']
  question?: Question
  begin(): void
  end(): void
  toggleDeletedView(): void
  /** Picks items, as many as are allowed, or lets go of them. */
  toggle(items: readonly SharedItem[], isOn: boolean): void
  clear(): void
  ask(question?: Question): void
  /** Does what was asked about; false when nothing is known of its end. */
  carryOut(tags: string[]): Promise<boolean>
}

const none: ReadonlyMap<string, SharedItem> = new Map()

/** Items that are tagged, deleted or restored together. */
export function useManaging(request: typeof fetch, actions: Actions): Managing {
  const [isOn, setOn] = useState(false)
  const [isDeletedView, setDeletedView] = useState(false)
  const [selected, setSelected] = useState(none)
  const [failures, setFailures] = useState<BatchOutcome['failures']>([])
  const [question, setQuestion] = useState<Question>()

  const clear = () => {
    setSelected(none)
    setFailures([])
  }
  const show = (isManaging: boolean, isDeleted: boolean) => {
    setOn(isManaging)
    setDeletedView(isDeleted)
    clear()
    actions.clear()
  }
  return {
    ...{ isOn, isDeletedView, selected, failures, question, clear },
    isFull: selected.size >= maxSelected,
    begin: () => show(true, false),
    end: () => show(false, false),
    toggleDeletedView: () => show(true, !isDeletedView),
    toggle(items, isPicked) {
      setSelected(last => {
        const next = new Map(last)
        for (const item of items) {
          if (!isPicked) next.delete(item.id)
          else if (next.size < maxSelected) next.set(item.id, item)
        }
        return next
      })
    },
    ask(next) {
      actions.clear()
      setQuestion(next)
    },
    carryOut: tags =>
      actions.run('batch', async () => {
        if (!question) return
        const { action, items, isOpenItem } = question
        const { results } = await batchLibraryItems(request, action, items, tags)
        const { message, settled, failures: failed } = batchOutcome(action, items, results)
        setSelected(last => new Map([...last].filter(([id]) => !settled.has(id))))
        setFailures(isOpenItem ? [] : failed)
        setQuestion(undefined)
        return isOpenItem && failed.length > 0 ? failed[0].reason : message
      }),
  }
}
