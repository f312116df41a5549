import {
  createContext,
  type ReactNode,
  useCallback,
  useContext,
  useEffect,
  useRef,
  useState,
} from 'react'
import { messageOf } from '../../api/request'
import type { UpdateState } from '../../host/shell'
import { ReleaseNotes } from './ReleaseNotes'

interface Updates {
  /** Null until the desktop window has answered, and in a browser. */
  state: UpdateState | null
  error: string
  run: (action: 'check' | 'download' | 'install') => Promise<void>
  setAutoDownload: (on: boolean) => Promise<void>
  showNotes: () => void
}

const Context = createContext<Updates | null>(null)

export function useUpdates(): Updates {
  const updates = useContext(Context)
  if (!updates) throw new Error('软件更新需要更新状态容器')
  return updates
}

export type NotesMode = 'recent' | 'history'

/** Follows the program's updates for all pages, and shows what is new after one. */
export function UpdateProvider({ children }: { children: ReactNode }) {
  const [state, setState] = useState<UpdateState | null>(null)
  const [error, setError] = useState('')
  const [notes, setNotes] = useState<NotesMode | null>(null)
  const shownVersion = useRef<string>(undefined)

  const take = useCallback((next: UpdateState) => {
    setState(next)
    // Every step of a download tells it again.
    if (!next.showWhatsNew || shownVersion.current === next.version) return
    shownVersion.current = next.version
    setNotes('recent')
  }, [])

  useEffect(() => {
    const bridge = window.marvellumDesktop
    if (!bridge) return
    // An event is newer than the answer to a question asked before it.
    let heard = false
    const stop = bridge.onUpdate(next => {
      heard = true
      take(next)
    })
    bridge.updateInfo().then(
      info => {
        if (!heard) take(info)
      },
      () => setError('无法读取更新状态，请重试'),
    )
    return () => {
      heard = true
      stop()
    }
  }, [take])

  const run = async (action: 'check' | 'download' | 'install') => {
    setError('')
    const bridge = window.marvellumDesktop
    if (!bridge) return setError('请在桌面软件中使用更新功能')
    try {
      if (action === 'install') await bridge.installUpdate()
      else take(await (action === 'check' ? bridge.checkForUpdates() : bridge.downloadUpdate()))
    } catch (failure) {
      setError(messageOf(failure, '操作失败，请重试'))
    }
  }

  const setAutoDownload = async (on: boolean) => {
    try {
      if (window.marvellumDesktop) take(await window.marvellumDesktop.setAutoDownload(on))
    } catch {
      setError('自动下载设置未保存，请重试')
    }
  }

  const closeNotes = async () => {
    setNotes(null)
    if (!state?.showWhatsNew || !window.marvellumDesktop) return
    try {
      setState(await window.marvellumDesktop.acknowledgeUpdate())
    } catch {
      setError('更新记录未保存，请重试')
    }
  }

  const showNotes = () => setNotes('history')
  return (
    <Context value={{ state, error, run, setAutoDownload, showNotes }}>
      {children}
      {notes && (
        <ReleaseNotes
          state={state}
          mode={notes}
          error={error}
          onMode={setNotes}
          onClose={closeNotes}
        />
      )}
    </Context>
  )
}
