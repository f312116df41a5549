import * as all from './jobs'

const jobs = { ...all }

export type Jobs = typeof jobs

export interface Order {
  job: keyof Jobs
  input: unknown[]
}

export type Answer = { result: unknown } | { error: string }

addEventListener('message', async ({ data }: MessageEvent<Order>) => {
  const work = jobs[data.job] as (...input: unknown[]) => Promise<unknown>
  const answer: Answer = await work(...data.input).then(
    result => ({ result }),
    error => ({ error: error instanceof Error ? error.message : String(error) }),
  )
  postMessage(answer)
})
