import { useCallback, useState } from 'react'

/** What a dialog is about. It stays known while the dialog closes; `key` is new for every opening. */
export function useDialog<T>() {
  const [state, setState] = useState<{ key: number; open: boolean; value?: T }>({
    key: 0,
    open: false,
  })
  // The same ones for ever: long lists hand them to every entry.
  const show = useCallback(
    (value: T) => setState(({ key }) => ({ key: key + 1, open: true, value })),
    [],
  )
  const close = useCallback(() => setState(last => ({ ...last, open: false })), [])
  return { ...state, show, close }
}
