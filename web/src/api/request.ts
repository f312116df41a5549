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
  return (isOwn && error.message) || fallback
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

/** The request of a call that sends JSON. */
export function jsonBody(method: string, value: unknown): RequestInit {
  const headers = { 'content-type': 'application/json' }
  return { method, headers, body: JSON.stringify(value) }
}
