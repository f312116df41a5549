import { setTimeout as wait } from 'node:timers/promises'

/** WebKit's own inspector, by which a test looks into the page of the program's window. */
export interface Inspector {
  /** Runs a function in the page; it sees nothing but its arguments. */
  run<Values extends unknown[], Result>(
    script: (...values: Values) => Result | Promise<Result>,
    ...values: Values
  ): Promise<Result>
  /** Frees all memory that nothing in the page holds any more. */
  collectGarbage(): Promise<void>
  close(): void
}

interface Answer {
  id?: number
  error?: { message: string }
  result: { wasThrown?: boolean; result: { objectId: string; value: unknown; description: string } }
}

const patience = 60_000

/** Waits until the program has shown its page. */
async function findPage(port: number): Promise<string> {
  for (const start = Date.now(); Date.now() - start < patience; await wait(100)) {
    const list = await fetch(`http://127.0.0.1:${port}/`).catch(() => undefined)
    const path = (await list?.text())?.match(/>http:.*?(\/socket\/\d+\/\d+\/WebPage)/)
    if (path) return `ws://127.0.0.1:${port}${path[1]}`
  }
  throw new Error('The program shows no window')
}

export async function inspect(port: number): Promise<Inspector> {
  const socket = new WebSocket(await findPage(port))
  const answered = new Map<number, (answer: Answer) => void>()
  let count = 0
  let page = ''
  await new Promise<void>((resolve, reject) => {
    socket.onerror = () => reject(new Error('The inspector does not answer'))
    socket.onmessage = ({ data }) => {
      const { method, params } = JSON.parse(data)
      // Newer engines tell of each frame as well.
      if (method === 'Target.targetCreated' && params.targetInfo.type === 'page') {
        page = params.targetInfo.targetId
        resolve()
      } else if (method === 'Target.dispatchMessageFromTarget') {
        const answer: Answer = JSON.parse(params.message)
        answered.get(answer.id ?? 0)?.(answer)
      }
    }
  })

  async function call(method: string, params: object = {}): Promise<Answer['result']> {
    count += 1
    const id = count
    const message = JSON.stringify({ id, method, params })
    const { result, error } = await new Promise<Answer>((resolve, reject) => {
      answered.set(id, resolve)
      setTimeout(() => reject(new Error(`${method} has no answer`)), patience).unref()
      const around = { targetId: page, message }
      socket.send(JSON.stringify({ id, method: 'Target.sendMessageToTarget', params: around }))
    })
    answered.delete(id)
    if (error) throw new Error(error.message)
    if (result.wasThrown) throw new Error(result.result.description)
    return result
  }

  return {
    async run(script, ...values) {
      const expression = `(async () => (${script})(...${JSON.stringify(values)}))()`
      const promise = await call('Runtime.evaluate', { expression })
      const { result } = await call('Runtime.awaitPromise', {
        promiseObjectId: promise.result.objectId,
        returnByValue: true,
      })
      return result.value as never
    },
    async collectGarbage() {
      await call('Heap.gc')
    },
    close: () => socket.close(),
  }
}
