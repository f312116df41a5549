import { addresses } from './addresses'
import { replaceLocation } from './router'

/** Where the canvas pages run; they test these fields instead of probing the desktop window. */
export interface CanvasRuntime {
  kind: 'desktop'
  request: typeof fetch
  libraryHref: string
  settingsHref: string
  canShare: boolean
  canGroupProjects: boolean
  replaceLocation: (address: string) => void
}

/** Call once, after `window.fetch` was wrapped. */
export function makeRuntime(): CanvasRuntime {
  return {
    kind: 'desktop',
    request: window.fetch.bind(window),
    libraryHref: addresses.library,
    settingsHref: addresses.settings,
    canShare: false,
    canGroupProjects: false,
    replaceLocation,
  }
}
