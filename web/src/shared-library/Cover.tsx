import { Play, Video, Workflow } from 'lucide-react'
import { useState } from 'react'
import { sharedAssetUrl } from '../api/library'
import type { SharedItem } from '../model/library/items'
import { Film } from '../ui/Film'
import { Icon } from '../ui/Icon'
import { TrimMarks } from '../ui/TrimMarks'
import './cover.css'

/** What an item looks like, as small as on the shelf. */
export function Cover({ item }: { item: SharedItem }) {
  const { kind, workflowScope, prompt, cover = '', nodeCount = 0 } = item
  const [failed, setFailed] = useState('')
  const address = failed === cover ? undefined : sharedAssetUrl(cover, { isSmall: true })
  if (kind === 'prompt') {
    return (
      <span className="shared-prompt">
        <span>{prompt}</span>
      </span>
    )
  }
  const picture = address && (
    <span className="shared-print">
      <img src={address} alt="" draggable={false} onError={() => setFailed(cover)} />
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
  const [hasFailed, setFailed] = useState(false)
  const address = hasFailed ? undefined : sharedAssetUrl(cover)
  const shared = { src: address, onError: () => setFailed(true) }
  if (kind === 'prompt') return <p className="shared-text">{prompt}</p>
  if (!address) return <p className="shared-text is-missing">预览不可用</p>
  return (
    <span className="shared-print">
      {kind === 'video' ? (
        <Film {...shared} controls aria-label={title} />
      ) : (
        <img {...shared} alt={title} />
      )}
    </span>
  )
}
