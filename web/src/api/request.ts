import { withAdvice } from './advice'
import { rest } from './rest'

/** A call that the server refused, with the text for the user. Status 0: no answer came. */
export class RequestError extends Error {
  constructor(
    message: string,
    readonly status: number,
    /** The whole answer, for the few callers that read more of it than the message. */
    readonly body: Record<string, unknown> = {},
  ) {
    super(message)
  }
}

/** The text for the user. Errors of the browser itself have names of their own, and texts that are no help. */
export function messageOf(error: unknown, fallback: string): string {
  const isOwn = error instanceof Error && error.name === 'Error'
  return withAdvice((isOwn && error.message) || fallback)
}

/** What an answer that is not as wished says. */
export async function refusalOf(answer: Response, fallback: string): Promise<RequestError> {
  const body = await answer.json().catch(() => undefined)
  return new RequestError(body?.error || fallback, answer.status, body)
}

/**
 * Sends a call and reads its answer as JSON. Throws a RequestError with the server's `error`, else with
 * `fallback`; an aborted call throws its AbortError.
 */
export async function requestJson<T>(
  request: typeof fetch,
  url: string,
  init?: RequestInit,
  fallback = '操作失败，请重试',
): Promise<T> {
  let answer: Response
  try {
    answer = await request(url, init)
  } catch (error) {
    // The browser's own text for a broken connection is no help to the user.
    if (error instanceof TypeError) throw new RequestError(fallback, 0)
    throw error
  }
  const body = await answer.json().catch(error => {
    if (error?.name === 'AbortError') throw error
    return { error: '服务返回了无法读取的内容' }
  })
  if (answer.ok) return body as T
  const message = typeof body?.error === 'string' && body.error ? body.error : fallback
  throw new RequestError(message, answer.status, body ?? {})
}

/** How often work that goes on without its connection is asked for. */
const askAgainAfter = 500

/**
 * A `request` for calls that can take minutes. A browser opens six connections to the program, so such a call gives
 * its own back after a moment, and the answer is asked for where the program says. Work goes on when its call is
 * aborted, unless `isEndedByAbort` says otherwise.
 */
export function patient(request: typeof fetch, isEndedByAbort = false): typeof fetch {
  return async (address, options = {}) => {
    const headers = new Headers(options.headers)
    headers.append('prefer', 'respond-async')
    const { signal } = options
    let answer = await request(address, { ...options, headers })
    const place = answer.headers.get('location') ?? ''
    if (place && isEndedByAbort) {
      signal?.addEventListener('abort', () => {
        request(place, { method: 'DELETE' }).catch(() => {})
      })
    }
    while (answer.headers.get('preference-applied') === 'respond-async') {
      await rest(askAgainAfter, signal ?? undefined)
      signal?.throwIfAborted()
      answer = await request(place, { cache: 'no-store', signal })
      // As when a connection breaks: nobody can tell here what became of the work.
      if (answer.status === 404) throw new TypeError('the answer is gone')
    }
    return answer
  }
}

/** As requestJson, for calls that can take minutes. */
export function requestLongJson<T>(
  request: typeof fetch,
  url: string,
  init?: RequestInit,
  fallback?: string,
  isEndedByAbort?: boolean,
): Promise<T> {
  return requestJson(patient(request, isEndedByAbort), url, init, fallback)
}

/** The request of a call that sends JSON. */
export function jsonBody(method: string, value: unknown): RequestInit {
  const headers = { 'content-type': 'application/json' }
  return { method, headers, body: JSON.stringify(value) }
}
