import { parseUrl } from './url'

/** What the program writes into the page: where its API is, and the token of this run. */
export interface Connection {
  origin: string
  token: string
}

declare global {
  interface Window {
    __LUMETRA__?: Connection
  }
}

/** The address, when it names the program's own API, as seen from the page's origin; else null. */
export function localApiUrl(
  address: string | URL,
  pageOrigin: string,
  connection?: Connection,
): URL | null {
  const url = parseUrl(address, pageOrigin)
  if (!url) return null
  if (url.origin !== pageOrigin && url.origin !== connection?.origin) return null
  if (url.pathname !== '/api' && !url.pathname.startsWith('/api/')) return null
  return new URL(url.pathname + url.search, pageOrigin)
}
