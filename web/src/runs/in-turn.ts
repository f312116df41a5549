import type { Size } from '../model/geometry/box'
import { maxPixels } from '../model/limits'

const waiting: { pixels: number; begin(): void }[] = []
let taken = 0

/** More than the largest picture has: ordinary ones need not wait for it. */
const mostPixels = maxPixels * 1.25

function admit(): void {
  for (const turn of [...waiting]) {
    if (taken > 0 && taken + turn.pixels > mostPixels) continue
    waiting.splice(waiting.indexOf(turn), 1)
    taken += turn.pixels
    turn.begin()
  }
}

/**
 * Puts edits back into their pictures beside each other, but no more at once than a page has memory for: each pixel takes
 * some twenty bytes. Without memory the page ends, and would end again whenever the canvas is opened and takes up the same edits.
 */
export async function inTurn<T>(
  { width, height }: Size,
  signal: AbortSignal,
  work: () => Promise<T>,
): Promise<T> {
  signal.throwIfAborted()
  const pixels = width * height
  await new Promise<void>((begin, leave) => {
    const turn = { pixels, begin }
    signal.addEventListener('abort', () => {
      const place = waiting.indexOf(turn)
      if (place < 0) return
      waiting.splice(place, 1)
      leave(signal.reason)
      admit()
    })
    waiting.push(turn)
    admit()
  })
  try {
    return await work()
  } finally {
    taken -= pixels
    admit()
  }
}
