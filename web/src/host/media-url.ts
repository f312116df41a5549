import { type Connection, localApiUrl } from './connection'

declare global {
  interface Window {
    marvellumMediaUrl?: (address: string) => string
  }
}

// A history asset (/api/assets/{id}) is not among them: the session cookie is enough there.
const media =
  /^\/api\/(ai-canvases\/[^/]+\/assets\/[^/]+|shared-library\/asset\/[0-9a-f]{64}|.*\/diagnostics\/(sent|returned))$/

/**
 * Gives the address that a picture, video or sound element loads. These elements send no headers, so the
 * addresses of stored files carry the session token themselves; every other address stays as it is.
 */
export function mediaUrlMaker(pageOrigin: string, connection?: Connection) {
  return (address: string): string => {
    if (!connection?.token) return address
    const url = localApiUrl(address, pageOrigin, connection)
    if (!url || !media.test(url.pathname)) return address
    url.hash = new URL(address, pageOrigin).hash
    url.searchParams.set('desktopToken', connection.token)
    return url.pathname + url.search + url.hash
  }
}

/** `window.marvellumMediaUrl`, or the address itself where the page runs without it. */
export function mediaUrl(address: string): string {
  return globalThis.window?.marvellumMediaUrl?.(address) ?? address
}
