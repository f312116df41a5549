export interface SentCall {
  method: string
  url: string
  // biome-ignore lint/suspicious/noExplicitAny: tests read whatever was sent
  body: any
}

type Answer = (call: SentCall) => object | Promise<object>

/** The answer, or the reason why the call was given up before. */
async function unlessAborted(answer: object | Promise<object>, signal?: AbortSignal | null) {
  let giveUp = () => {}
  const aborted = new Promise<never>((_, reject) => {
    giveUp = () => reject(signal?.reason)
  })
  signal?.addEventListener('abort', giveUp)
  try {
    return await Promise.race([answer, aborted])
  } finally {
    signal?.removeEventListener('abort', giveUp)
  }
}

/**
 * Stands in for the server in tests and keeps what was sent. `answer` gives the fields of a JSON answer, with its
 * `status` among them, or a whole response; it throws for a broken connection.
 */
export function scriptedFetch(answer: Answer): { request: typeof fetch; calls: SentCall[] } {
  const calls: SentCall[] = []
  const request = async (input: RequestInfo | URL, init: RequestInit = {}) => {
    init.signal?.throwIfAborted()
    const body = typeof init.body === 'string' ? JSON.parse(init.body) : init.body
    const call = { method: init.method ?? 'GET', url: String(input), body }
    calls.push(call)
    const answered = await unlessAborted(answer(call), init.signal)
    if (answered instanceof Response) return answered
    const { status = 200, ...value } = answered as { status?: number }
    return Response.json(value, { status })
  }
  return { request, calls }
}
