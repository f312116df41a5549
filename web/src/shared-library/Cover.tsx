import { Play, Video, Workflow } from 'lucide-react'
import { useEffect, useState } from 'react'
import { sharedAssetUrl } from '../api/library'
import type { SharedItem } from '../model/library/items'
import { Film } from '../ui/Film'
import { Icon } from '../ui/Icon'
import { TrimMarks } from '../ui/TrimMarks'
import './cover.css'

const retryInterval = 5000

/**
 * An address that can be shown, and what to do when it fails. A synchronised folder gets its files one by one, so a
 * missing one is looked for again and again.
 */
function useArriving(address: string | undefined, element: 'img' | 'video' = 'img') {
  const [missing, setMissing] = useState<string>()
  const isMissing = address !== undefined && address === missing
  useEffect(() => {
    if (!isMissing) return
    const timer = setInterval(() => {
      const probe = document.createElement(element)
      probe.addEventListener(element === 'img' ? 'load' : 'loadedmetadata', () =>
        setMissing(undefined),
      )
      probe.src = address
    }, retryInterval)
    return () => clearInterval(timer)
  }, [address, element, isMissing])
  return { src: isMissing ? undefined : address, onError: () => setMissing(address) }
}

/** What an item looks like, as small as on the shelf. */
export function Cover({ item }: { item: SharedItem }) {
  const { kind, workflowScope, prompt, cover = '', nodeCount = 0 } = item
  const shown = useArriving(sharedAssetUrl(cover, { isSmall: true }))
  if (kind === 'prompt') {
    return (
      <span className="shared-prompt">
        <span>{prompt}</span>
      </span>
    )
  }
  const picture = shown.src && (
    <span className="shared-print">
      <img {...shown} alt="" draggable={false} />
      {kind === 'video' && (
        <span className="shared-play">
          <Icon of={Play} />
        </span>
      )}
    </span>
  )
  if (kind !== 'template') {
    return (
      picture || (
        <span className="shared-set is-missing">
          {kind === 'video' ? <Icon of={Video} size={20} /> : '预览不可用'}
        </span>
      )
    )
  }
  const isGroup = workflowScope === 'group'
  return (
    <span className={isGroup ? 'shared-set is-group' : 'shared-set'}>
      {isGroup && <TrimMarks />}
      {picture || (
        <span className="shared-count">
          <Icon of={Workflow} size={20} />
          {nodeCount} 个节点
        </span>
      )}
    </span>
  )
}

/** The same in full size; films can be played. */
export function FullCover({ item: { kind, title, prompt, cover = '' } }: { item: SharedItem }) {
  const shown = useArriving(sharedAssetUrl(cover), kind === 'video' ? 'video' : 'img')
  if (kind === 'prompt') return <p className="shared-text">{prompt}</p>
  if (!shown.src) return <p className="shared-text is-missing">预览不可用</p>
  return (
    <span className="shared-print">
      {kind === 'video' ? (
        <Film {...shown} controls aria-label={title} />
      ) : (
        <img {...shown} alt={title} />
      )}
    </span>
  )
}
