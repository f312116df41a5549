import { expect, test } from 'vitest'
import { createCanvasSession } from '../store/create-session'
import { scriptedFetch } from '../store/scripted-fetch'
import { createRunningWork } from './running-work'

/** An answer that comes when the test says so. */
function held<T>() {
  let give: (value: T) => void = () => {}
  const answer = new Promise<T>(resolve => {
    give = resolve
  })
  return { answer, give }
}

function begin() {
  const session = createCanvasSession({ request: scriptedFetch(() => ({})).request })
  const work = createRunningWork(session)
  const shown = () => [...session.state.getState().runs].map(([id, { phase }]) => `${id} ${phase}`)
  return { session, work, shown }
}

test('a node has one piece of work at a time, and a late end leaves the next one alone', async () => {
  const { work, shown } = begin()
  const first = held<string>()
  const answer = work.start('n', () => first.answer)
  expect(work.start('n', async () => 'twice')).toBeUndefined()

  let stops = 0
  work.stop('n')
  const second = held<void>()
  work.start(
    'n',
    task => {
      task.tell({ phase: 'saving' })
      return second.answer
    },
    { onStop: () => (stops += 1) },
  )
  first.give('late')
  expect(await answer).toBe('late')
  expect(shown()).toEqual(['n saving'])
  work.stop('n')
  work.stop('n')
  expect(stops).toBe(1)
  expect(shown()).toEqual([])
})

test('leaving asks first only for answers that would be lost', async () => {
  const { session, work } = begin()
  const reply = held<void>()
  work.start('stored', () => new Promise(() => {}))
  expect(session.hasUnsavedChanges()).toBe(false)
  const waiting = work.start('chat', () => reply.answer, { isOnlyHere: true })
  expect(session.hasUnsavedChanges()).toBe(true)
  reply.give()
  await waiting
  expect(session.hasUnsavedChanges()).toBe(false)
})
