import { createStore, type StoreApi } from 'zustand/vanilla'
import type { Size } from '../model/geometry/box'
import type { CardSize, CardSizes } from '../model/geometry/cards'
import type { Measures } from '../model/geometry/items'
import type { Id } from '../model/types'

export interface Measurer {
  state: StoreApi<Required<Measures>>
  /** Follows the size of a card or note; ends with the returned function. */
  watch(id: Id, element: Element): () => void
  /** Follows the picture on a card, whose height decides where the ports sit. */
  watchPicture(id: Id, element: Element): () => void
  /** Tells the pixel size of a picture that has loaded. */
  setPicture(assetId: Id, size: Size): void
  /** While something is moved, no size but that of `except` is taken in. */
  hold(except?: Id): void
  release(): void
}

const toHalf = (value: number) => Math.round(value * 2) / 2

/** The sizes of everything drawn on the canvas, from one observer, taken in once a frame. */
export function createMeasurer(): Measurer {
  const state = createStore<Required<Measures>>(() => ({ sizes: new Map(), pictures: new Map() }))
  const watched = new Map<Element, { id: Id; isPicture: boolean }>()
  const changed = new Map<Element, Size>()
  const loaded = new Map<Id, Size>()
  let frame = 0
  let held: { except?: Id } | null = null

  const observer = new ResizeObserver(entries => {
    for (const { target, borderBoxSize } of entries) {
      const [{ inlineSize, blockSize }] = borderBoxSize
      changed.set(target, { width: toHalf(inlineSize), height: toHalf(blockSize) })
    }
    schedule()
  })

  function schedule(): void {
    if (frame === 0) frame = requestAnimationFrame(takeIn)
  }

  function takeIn(): void {
    frame = 0
    const before = state.getState()
    const sizes = takeSizes(before.sizes)
    const pictures = loaded.size > 0 ? new Map([...before.pictures, ...loaded]) : before.pictures
    loaded.clear()
    if (sizes !== before.sizes || pictures !== before.pictures) state.setState({ sizes, pictures })
  }

  function takeSizes(known: CardSizes): CardSizes {
    const sizes = new Map(known)
    let isNew = false
    for (const [element, size] of changed) {
      const part = watched.get(element)
      if (part && held && held.except !== part.id) continue
      changed.delete(element)
      // An element that is not shown has no size; its card keeps the last one.
      if (!part || size.height === 0) continue
      const before = sizes.get(part.id)
      const after: CardSize = part.isPicture
        ? { ...(before ?? size), pictureWidth: size.width, pictureHeight: size.height }
        : { ...before, ...size }
      const isSame =
        before?.width === after.width &&
        before.height === after.height &&
        before.pictureWidth === after.pictureWidth &&
        before.pictureHeight === after.pictureHeight
      if (isSame) continue
      sizes.set(part.id, after)
      isNew = true
    }
    return isNew ? sizes : known
  }

  function watch(id: Id, element: Element, isPicture: boolean): () => void {
    watched.set(element, { id, isPicture })
    observer.observe(element)
    return () => {
      observer.unobserve(element)
      watched.delete(element)
      changed.delete(element)
    }
  }

  return {
    state,
    watch: (id, element) => watch(id, element, false),
    watchPicture: (id, element) => watch(id, element, true),

    setPicture(assetId, size) {
      if (state.getState().pictures.has(assetId)) return
      loaded.set(assetId, size)
      schedule()
    },

    hold(except) {
      held = { except }
    },
    release() {
      held = null
      if (changed.size > 0) schedule()
    },
  }
}
