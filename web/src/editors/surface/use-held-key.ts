import { useEffect, useState } from 'react'

/** Whether the key is held with which a tool does something else. */
export function useHeldKey(key: 'ctrlKey' | 'altKey'): boolean {
  const [isHeld, setHeld] = useState(false)
  useEffect(() => {
    const follow = (event: KeyboardEvent) => setHeld(event[key])
    const forget = () => setHeld(false)
    window.addEventListener('keydown', follow, true)
    window.addEventListener('keyup', follow, true)
    window.addEventListener('blur', forget)
    return () => {
      window.removeEventListener('keydown', follow, true)
      window.removeEventListener('keyup', follow, true)
      window.removeEventListener('blur', forget)
    }
  }, [key])
  return isHeld
}
