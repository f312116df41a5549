import { toBase64 } from './base64'

/**
 * The desktop window's command channel. The window provides it before the page runs; in a browser it is
 * missing, and everything else works without it.
 */
export interface Shell {
  invoke(command: string, args?: Record<string, unknown>): Promise<unknown>
  /** Resolves with the function that ends the subscription. */
  listen(event: string, callback: (payload: unknown) => void): Promise<() => void>
}

export interface StorageSettings {
  dataRoot: string
  pendingDataRoot?: string
  /** The chosen folder has canvases already, which are used from the next start. */
  usesPendingData?: boolean
  exportRoot: string
  askExportLocation?: boolean
  sharedLibraryRoot?: string
  authorName?: string
}

export interface ReleaseEntry {
  version: string
  items: { type: string; text: string }[]
}

export interface UpdateState {
  enabled: boolean
  version: string
  phase: string
  targetVersion?: string | null
  percent?: number
  transferred?: number
  total?: number
  error?: string | null
  autoDownload?: boolean
  history?: ReleaseEntry[]
  recent?: ReleaseEntry[]
  previousVersion?: string | null
  showWhatsNew?: boolean
}

export interface SaveAnswer {
  saved?: boolean
  canceled?: boolean
  /** The export folder is away, so the user has chosen another place. */
  isElsewhere?: boolean
}

export interface NoteTypography {
  fontFamily?: string
  fontSize?: number
}

export type ThemePreference = 'light' | 'dark' | 'system'

export interface DesktopBridge {
  openProviderKey(address: string): Promise<unknown>
  storage(): Promise<StorageSettings>
  /** The new settings; nothing when the user closed the folder dialog. */
  chooseDirectory(kind: 'data' | 'export' | 'shared'): Promise<StorageSettings | null>
  /** Only what was chosen, which is nothing when the user closed the folder dialog. */
  chooseSharedDirectory(): Promise<Partial<StorageSettings>>
  setExportPrompt(ask: boolean): Promise<StorageSettings>
  saveBlob(blob: Blob, fileName: string): Promise<SaveAnswer>
  restart(): Promise<unknown>
  updateInfo(): Promise<UpdateState>
  checkForUpdates(): Promise<UpdateState>
  downloadUpdate(): Promise<UpdateState>
  installUpdate(): Promise<UpdateState>
  acknowledgeUpdate(): Promise<UpdateState>
  setAutoDownload(on: boolean): Promise<UpdateState>
  /** Returns the function that ends the subscription. */
  onUpdate(callback: (state: UpdateState) => void): () => void
}

export interface AppearanceBridge {
  initialTheme: ThemePreference
  setTheme(theme: ThemePreference): Promise<unknown>
  getNoteTypography(): Promise<NoteTypography | null>
  setNoteTypography(typography: NoteTypography): Promise<unknown>
}

declare global {
  interface Window {
    lumetraShell?: Shell
    marvellumDesktop?: DesktopBridge
    marvellumAppearance?: AppearanceBridge
  }
}

/** Sends one desktop action; a failure is an Error with the shell's own text. */
export async function desktopCommand<T>(shell: Shell, action: string, value?: unknown): Promise<T> {
  try {
    const args = value === undefined ? { action } : { action, value }
    return (await shell.invoke('desktop_command', args)) as T
  } catch (error) {
    throw new Error(shellMessage(error))
  }
}

/** Saves a file. Where nobody was asked for its place the page says which folder has it (`pages/frame/SavedFiles.tsx`). */
export async function exportFile(shell: Shell, file: object): Promise<SaveAnswer> {
  const answer = await desktopCommand<SaveAnswer>(shell, 'exportFile', file)
  if (!answer?.saved || answer.isElsewhere) return answer
  const settings = await desktopCommand<StorageSettings>(shell, 'storage').catch(() => undefined)
  if (settings?.askExportLocation === false) {
    const detail = settings.exportRoot
    window.dispatchEvent(new CustomEvent('lumetra:file-saved', { detail }))
  }
  return answer
}

function shellMessage(error: unknown): string {
  const text = error instanceof Error ? error.message : String(error)
  return text.replace(/^Error invoking remote method '[^']+': Error: /, '')
}

export function makeDesktopBridge(shell: Shell): DesktopBridge {
  const send = <T>(action: string, value?: unknown) => desktopCommand<T>(shell, action, value)
  return {
    openProviderKey: address => send('openProviderKey', address),
    storage: () => send('storage'),
    chooseDirectory: kind => send('chooseDirectory', kind),
    chooseSharedDirectory: () => send('chooseDirectory', 'shared'),
    setExportPrompt: ask => send('setExportPrompt', ask),
    async saveBlob(blob, filename) {
      const base64 = toBase64(new Uint8Array(await blob.arrayBuffer()))
      return exportFile(shell, { base64, mimeType: blob.type, filename })
    },
    restart: () => send('restart'),
    updateInfo: () => send('updateInfo'),
    checkForUpdates: () => send('checkForUpdates'),
    downloadUpdate: () => send('downloadUpdate'),
    installUpdate: () => send('installUpdate'),
    acknowledgeUpdate: () => send('acknowledgeUpdate'),
    setAutoDownload: on => send('setAutoDownload', on),
    onUpdate(callback) {
      let ended = false
      let stop: (() => void) | undefined
      shell
        .listen('desktop-update', state => {
          if (!ended) callback(state as UpdateState)
        })
        .then(unsubscribe => {
          stop = unsubscribe
          if (ended) unsubscribe()
        })
        .catch(error => console.error('更新状态监听失败', error))
      return () => {
        ended = true
        stop?.()
      }
    },
  }
}

export function makeAppearanceBridge(shell: Shell): AppearanceBridge {
  return {
    initialTheme: 'system',
    setTheme: theme => desktopCommand(shell, 'setTheme', theme),
    getNoteTypography: () => desktopCommand(shell, 'getNoteTypography'),
    setNoteTypography: typography => desktopCommand(shell, 'setNoteTypography', typography),
  }
}
