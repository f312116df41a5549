import { Check } from 'lucide-react'
import { useEffect, useState } from 'react'
import { Icon } from '../../ui/Icon'
import { motion } from '../../ui/motion'
import '../../ui/notice.css'
import './saved-files.css'

/** Says where the desktop window has saved a file without a question. It may lie below any editor or dialog. */
export function SavedFiles() {
  const [saved, setSaved] = useState({ count: 0, folder: '' })

  useEffect(() => {
    const show = ({ detail }: Event & { detail?: string }) =>
      setSaved(({ count }) => ({ count: count + 1, folder: detail ?? '' }))
    window.addEventListener('lumetra:file-saved', show)
    return () => window.removeEventListener('lumetra:file-saved', show)
  }, [])

  useEffect(() => {
    if (!saved.folder) return
    const hide = () => setSaved(({ count }) => ({ count, folder: '' }))
    const timer = window.setTimeout(hide, motion.success * 1000)
    return () => window.clearTimeout(timer)
  }, [saved])

  return (
    <div role="status" className="saved-files">
      {saved.folder && (
        // The next file of a row shows anew, though the words are the same.
        <p key={saved.count} className="bar notice">
          <Icon of={Check} />
          已保存到 {saved.folder}
        </p>
      )}
    </div>
  )
}
