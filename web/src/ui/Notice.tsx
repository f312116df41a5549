import { Check, CircleAlert, X } from 'lucide-react'
import { useEffect } from 'react'
import { IconButton } from './Button'
import { classes } from './classes'
import { Icon } from './Icon'
import { motion } from './motion'
import './notice.css'
import type { Actions } from './use-actions'

/** How the last action ended, in a bar that stays in view. A success leaves by itself. */
export function Notice({ actions: { error, done, clear } }: { actions: Actions }) {
  useEffect(() => {
    if (!done) return
    const timer = window.setTimeout(clear, motion.success * 1000)
    return () => window.clearTimeout(timer)
  }, [done, clear])
  return (
    <div className="notice-place">
      <p role="status" className={classes('bar', 'notice')} hidden={!done}>
        {done && <Icon of={Check} />}
        {done}
      </p>
      {error && (
        <div className="bar notice is-error">
          <Icon of={CircleAlert} />
          <p role="alert">{error}</p>
          <IconButton icon={X} label="关闭提示" onClick={clear} />
        </div>
      )}
    </div>
  )
}
