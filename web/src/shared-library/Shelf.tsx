import { CircleAlert } from 'lucide-react'
import { deleteBlockReason, kindLabel, type SharedItem } from '../model/library/items'
import { classes } from '../ui/classes'
import { Icon } from '../ui/Icon'
import { Checkbox } from '../ui/Switch'
import { TrimMarks } from '../ui/TrimMarks'
import { Cover } from './Cover'
import './shelf.css'
import type { Managing } from './use-managing'

interface Props {
  /** Missing while they are being read. */
  items?: readonly SharedItem[]
  error: string
  /** What to say when there are none. */
  empty: string
  managing: Managing
  onOpen: (item: SharedItem) => void
}

/** One page of the library. */
export function Shelf({ items, error, empty, managing, onOpen }: Props) {
  if (!items?.length) {
    return error ? (
      <p className="library-news is-wrong" role="alert">
        <Icon of={CircleAlert} />
        {error}
      </p>
    ) : (
      <p className="library-news" role="status">
        {items ? empty : '正在读取…'}
      </p>
    )
  }
  return (
    <ul className="shelf">
      {items.map(item => (
        <li key={item.id}>
          {managing.isOn ? (
            <ManagedItem item={item} managing={managing} />
          ) : (
            <button type="button" onClick={() => onOpen(item)}>
              <Face item={item} />
              <TrimMarks />
            </button>
          )}
        </li>
      ))}
    </ul>
  )
}

function ManagedItem({ item, managing }: { item: SharedItem; managing: Managing }) {
  const reason = deleteBlockReason(item)
  const isPicked = managing.selected.has(item.id)
  return (
    <div
      role="group"
      aria-label={item.title}
      aria-disabled={reason !== ''}
      className={classes(isPicked && 'is-picked', reason && 'is-others')}
      // The check box does the same for keys.
      onClick={event => {
        const isOnBox = (event.target as Element).closest('label') !== null
        if (!reason && !isOnBox) managing.toggle([item], !isPicked)
      }}
    >
      <Face item={item} reason={reason} />
      {!reason && (
        <Checkbox
          label={`选择 ${item.title}`}
          checked={isPicked}
          disabled={!isPicked && managing.isFull}
          onChange={isOn => managing.toggle([item], isOn)}
        />
      )}
    </div>
  )
}

/** `reason` says why nothing can be done with it here. */
function Face({ item, reason }: { item: SharedItem; reason?: string }) {
  return (
    <>
      <span className="shelf-bay">
        <Cover item={item} />
      </span>
      <b className="clip" title={item.title}>
        {item.title}
      </b>
      {reason ? (
        <small className="clip">{reason}</small>
      ) : (
        <small className="clip num">
          {kindLabel(item)} · {item.author}
        </small>
      )}
    </>
  )
}
