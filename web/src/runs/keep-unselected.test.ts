import { expect, test } from 'vitest'
import type { Size } from '../model/geometry/box'
import { newId } from '../model/new-id'
import { scriptedFetch } from '../store/scripted-fetch'
import { inTurn } from './in-turn'
import { keepUnselected } from './keep-unselected'
import type { workOnPicture } from './picture-work'

/** Puts edits into so many pictures. Tells how many were worked on at once, and how many are done. */
async function joinAll(size: Size, count: number) {
  let [atWork, most, begun] = [0, 0, 0]
  const join = async () => {
    begun += 1
    const isBroken = begun === 1
    atWork += 1
    most = Math.max(most, atWork)
    await new Promise(resolve => setTimeout(resolve, 5))
    atWork -= 1
    if (isBroken) throw new Error('broken')
    return new Blob()
  }
  const { request } = scriptedFetch(({ method }) =>
    method === 'POST' ? { asset: { id: newId() } } : new Response('picture'),
  )
  const tools = { request, assetUrl: String, workOnPicture: join as typeof workOnPicture }
  const ends = await Promise.allSettled(
    Array.from({ length: count }, () => {
      const selected = { assetId: newId(), maskAssetId: newId(), size, featherPercent: 5 }
      return keepUnselected(tools, newId(), selected, newId(), new AbortController().signal)
    }),
  )
  return { most, done: ends.filter(({ status }) => status === 'fulfilled').length }
}

test('edits of the largest photos go back one after the other, as a page has no memory for all at once', async () => {
  expect(await joinAll({ width: 10_000, height: 8000 }, 4)).toEqual({ most: 1, done: 3 })
  expect(await joinAll({ width: 1200, height: 900 }, 4)).toEqual({ most: 4, done: 3 })
})

test('an edit that is stopped before its turn ends at once, and the others still get theirs', async () => {
  const size = { width: 10_000, height: 8000 }
  const [here, stopped] = [new AbortController(), new AbortController()]
  let finish = () => {}
  inTurn(size, here.signal, () => new Promise<void>(resolve => (finish = resolve)))
  const waiting = inTurn(size, stopped.signal, async () => 'stopped')
  const last = inTurn(size, here.signal, async () => 'last')
  const ordinary = { width: 4000, height: 3000 }
  expect(await inTurn(ordinary, here.signal, async () => 'beside them')).toBe('beside them')
  stopped.abort()
  await expect(waiting).rejects.toThrow()
  finish()
  expect(await last).toBe('last')
})
