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

const storageKey = 'lumetra-session'

/**
 * Only the address that the program hands out brings the token. Every other page of it finds the one that this
 * browser kept then.
 */
export function findConnection(): Connection | undefined {
  const given = window.__LUMETRA__
  try {
    if (given) localStorage.setItem(storageKey, given.token)
    const token = localStorage.getItem(storageKey)
    return given ?? (token ? { origin: window.location.origin, token } : undefined)
  } catch {
    return given // a browser without storage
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
