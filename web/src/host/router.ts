import { useSyncExternalStore } from 'react'
import { pageIsDirty } from './close-check'
import { decodePart } from './url'

interface Options {
  /** False keeps the scroll position. */
  scroll?: boolean
}

/** Kept in the browser's history with every address. */
interface Entry {
  index: number
  /** Differs for every visit, so that a page can start afresh on each. */
  visit: string
}

const changed = 'lumetra:navigation'
let refreshes = 0

function currentEntry(): Entry {
  return (window.history.state as Entry | null) ?? { index: 0, visit: 'first' }
}

function mayLeave(): boolean {
  return !pageIsDirty() || window.confirm('画布仍有未保存内容或任务，确定离开？')
}

function go(address: string, replace: boolean, { scroll = true }: Options = {}): void {
  const target = new URL(address, window.location.origin)
  if (target.origin !== window.location.origin || !/^https?:$/.test(target.protocol)) {
    window.location.assign(target)
    return
  }
  if (!mayLeave()) return

  const path = target.pathname + target.search + target.hash
  const index = currentEntry().index + (replace ? 0 : 1)
  const entry: Entry = { index, visit: String(performance.timeOrigin + performance.now()) }
  if (replace) window.history.replaceState(entry, '', path)
  else window.history.pushState(entry, '', path)
  window.dispatchEvent(new Event(changed))
  if (scroll) requestAnimationFrame(() => scrollTo(target.hash.slice(1)))
}

function scrollTo(fragment: string): void {
  const place = fragment && document.getElementById(decodePart(fragment))
  if (place) place.scrollIntoView()
  else window.scrollTo(0, 0)
}

export const router = {
  push: (address: string, options?: Options) => go(address, false, options),
  replace: (address: string, options?: Options) => go(address, true, options),
  back: () => window.history.back(),
  forward: () => window.history.forward(),
  /** Renders every view that reads the address again. */
  refresh() {
    refreshes += 1
    window.dispatchEvent(new Event(changed))
  },
  prefetch() {},
}

/** Changes the address of the current history entry. No view is told, nothing is asked. */
export function replaceLocation(address: string): void {
  window.history.replaceState(window.history.state, '', address)
}

/** Asks before the browser's own back and forward buttons leave unsaved work, too. */
export function guardHistory(): void {
  let shown = currentEntry()
  window.addEventListener(changed, () => {
    shown = currentEntry()
  })
  // Listening here first, before any view does, keeps a refused address from them.
  window.addEventListener('popstate', event => {
    const entry = currentEntry()
    const isShown = entry.visit === shown.visit
    if (!isShown && mayLeave()) {
      shown = entry
      return
    }
    event.stopImmediatePropagation()
    if (!isShown) window.history.go(shown.index - entry.index)
  })
}

function subscribe(listener: () => void): () => void {
  window.addEventListener('popstate', listener)
  window.addEventListener(changed, listener)
  return () => {
    window.removeEventListener('popstate', listener)
    window.removeEventListener(changed, listener)
  }
}

export interface Address {
  /** Without a trailing slash. */
  path: string
  query: URLSearchParams
  visit: string
}

/** The current address; the component renders again when it changes. */
export function useAddress(): Address {
  useSyncExternalStore(
    subscribe,
    () => `${refreshes} ${currentEntry().visit} ${window.location.href}`,
  )
  const { pathname, search } = window.location
  return {
    path: pathname.replace(/(?<=.)\/$/, ''),
    query: new URLSearchParams(search),
    visit: currentEntry().visit,
  }
}
