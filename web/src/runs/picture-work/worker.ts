import * as all from './operations'

const operations = { ...all }

export type Operations = typeof operations

export interface Order {
  name: keyof Operations
  input: unknown[]
}

export type Answer = { result: unknown } | { error: string }

/** What the engine throws has a name of its own, such as RangeError, and speaks English. */
function wordsFor(error: unknown): string {
  if (error instanceof Error && error.name === 'Error') return error.message
  console.error(error)
  return '图片处理失败，请重试'
}

addEventListener('message', async ({ data }: MessageEvent<Order>) => {
  const operation = operations[data.name] as (...input: unknown[]) => Promise<unknown>
  const answer: Answer = await operation(...data.input).then(
    result => ({ result }),
    error => ({ error: wordsFor(error) }),
  )
  postMessage(answer)
})
