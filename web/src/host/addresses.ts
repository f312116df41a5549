import type { Id } from '../model/types'

/** Where the pages are. `pages/App.tsx` says what each of them shows. */
export const addresses = {
  library: '/',
  olderLibrary: '/playground/ai-edit/library',
  /** Alone it begins a new canvas. */
  editor: '/playground/ai-edit',
  history: '/history',
  statistics: '/generation-stats',
  settings: '/settings',
} as const

export const canvasAddress = (canvasId: Id) =>
  `${addresses.editor}?id=${encodeURIComponent(canvasId)}`

export const settingsAddress = (tab: string) => `${addresses.settings}?tab=${tab}`
