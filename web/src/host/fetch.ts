import { type Connection, localApiUrl } from './connection'
import { convertUpload, isUpload } from './upload'

export interface FetchOptions {
  send: typeof fetch
  pageOrigin: string
  connection?: Connection
  /** A call needs the media tools, and they are not installed yet. */
  onMediaRequired: () => void
}

/** A `fetch` that gives every call to the program's own API the session token. */
export function wrapFetch(options: FetchOptions): typeof fetch {
  const { send, pageOrigin, connection, onMediaRequired } = options

  return async (input, init) => {
    const address = input instanceof Request ? input.url : input
    const url = localApiUrl(address, pageOrigin, connection)
    if (!url) return send(input, init)

    const sent = input instanceof Request ? await unpack(new Request(input, init)) : { ...init }
    const headers = new Headers(sent.headers)
    if (connection?.token) headers.set('x-canvas-desktop-token', connection.token)
    if (connection && isUpload(url, sent.method, headers, sent.body)) {
      const form = await convertUpload(sent.body, headers, sent.signal)
      if (form) {
        // The browser writes a new boundary for the new form.
        headers.delete('content-type')
        headers.delete('content-length')
        sent.body = form
      }
    }

    const answer = await send(url.href, { ...sent, headers })
    if (answer.status === 503 && (await errorCode(answer)) === 'MEDIA_TOOLS_REQUIRED') {
      onMediaRequired()
    }
    return answer
  }
}

/** The body is read whole: WebKit cannot send a request on that was built from a stream. */
async function unpack(request: Request): Promise<RequestInit> {
  const { method, headers, signal, cache, credentials, redirect, keepalive } = request
  const body = request.body === null ? undefined : await request.arrayBuffer()
  return { method, headers, signal, cache, credentials, redirect, keepalive, body }
}

async function errorCode(answer: Response): Promise<unknown> {
  try {
    return (await answer.clone().json()).code
  } catch {
    return undefined
  }
}
