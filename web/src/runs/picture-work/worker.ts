import * as all from './tasks'

const tasks = { ...all }

export type Tasks = typeof tasks

export interface Order {
  task: keyof Tasks
  input: unknown[]
}

export type Answer = { result: unknown } | { error: string }

addEventListener('message', async ({ data }: MessageEvent<Order>) => {
  const work = tasks[data.task] as (...input: unknown[]) => Promise<unknown>
  const answer: Answer = await work(...data.input).then(
    result => ({ result }),
    error => ({ error: error instanceof Error ? error.message : String(error) }),
  )
  postMessage(answer)
})
