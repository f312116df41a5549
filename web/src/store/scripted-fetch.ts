/** Stands in for the server in tests: answers each call from a list, in order, and keeps what was sent. */
export interface SentCall {
  method: string
  url: string
  // biome-ignore lint/suspicious/noExplicitAny: tests read whatever was sent
  body: any
}

type Answer = (call: SentCall) => object | Promise<object>

export function scriptedFetch(answer: Answer): { request: typeof fetch; calls: SentCall[] } {
  const calls: SentCall[] = []
  const request = async (input: RequestInfo | URL, init: RequestInit = {}) => {
    const body = typeof init.body === 'string' ? JSON.parse(init.body) : init.body
    const call = { method: init.method ?? 'GET', url: String(input), body }
    calls.push(call)
    const { status = 200, ...value } = (await answer(call)) as { status?: number }
    return Response.json(value, { status })
  }
  return { request, calls }
}
