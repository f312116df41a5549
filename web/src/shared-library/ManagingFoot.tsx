import { ChevronDown, ChevronUp, CircleAlert } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { BatchAction } from '../model/library/batch'
import type { SharedItem } from '../model/library/items'
import { Button } from '../ui/Button'
import { Icon } from '../ui/Icon'
import { Checkbox } from '../ui/Switch'
import type { Actions } from '../ui/use-actions'
import './managing-foot.css'
import type { Managing } from './use-managing'

interface Props {
  /** Those of the page. */
  items: readonly SharedItem[]
  managing: Managing
  actions: Actions
  error: string
  children?: ReactNode
}

/** What can be done with the selected items, and above it how the last action ended. */
export function ManagingFoot({ items, managing, actions, error, children }: Props) {
  const { selected, isFull, isDeletedView } = managing
  const offered = items.filter(({ canDelete }) => canDelete)
  const picked = offered.filter(({ id }) => selected.has(id)).length
  // As they are by now: another window may have changed them.
  const chosen = [...selected.values()].map(item => items.find(({ id }) => id === item.id) ?? item)
  const mayTag = chosen.length > 0 && chosen.every(({ canEdit }) => canEdit)
  const ask = (action: BatchAction) => () =>
    managing.ask({ action, items: chosen, isOpenItem: false })
  return (
    <>
      <Outcome failures={managing.failures} done={actions.done} error={actions.error || error} />
      <footer className="library-foot">
        <Checkbox
          checked={offered.length > 0 && picked === offered.length}
          partly={picked > 0 && picked < offered.length}
          disabled={offered.length === 0}
          onChange={() => managing.toggle(offered, picked === 0)}
        >
          选择本页
        </Checkbox>
        <p className="num" role="status">
          已选 {selected.size} 项{isFull && '（上限）'}
        </p>
        {isDeletedView ? (
          <Button disabled={chosen.length === 0} onClick={ask('restore')}>
            恢复到共享库
          </Button>
        ) : (
          <>
            <Button disabled={!mayTag} title={tagHint} onClick={ask('addTags')}>
              添加标签
            </Button>
            <Button disabled={!mayTag} title={tagHint} onClick={ask('removeTags')}>
              移除标签
            </Button>
            <Button disabled={chosen.length === 0} onClick={ask('delete')}>
              从共享库删除
            </Button>
          </>
        )}
        {children}
      </footer>
    </>
  )
}

const tagHint = '仅支持本机发布的新版素材和提示词'

interface OutcomeProps {
  failures: Managing['failures']
  done: string
  error: string
}

function Outcome({ failures, done, error }: OutcomeProps) {
  const [isShown, setShown] = useState(true)
  if (!done && !error && failures.length === 0) return null
  return (
    <div className="library-outcome">
      {error ? (
        <p className="is-wrong" role="alert">
          {error}
        </p>
      ) : (
        <p role="status">{done}</p>
      )}
      {failures.length > 0 && (
        <Button
          icon={isShown ? ChevronUp : ChevronDown}
          aria-expanded={isShown}
          onClick={() => setShown(!isShown)}
        >
          查看未完成的资源
        </Button>
      )}
      <ul hidden={!isShown}>
        {failures.map(({ id, title, reason }) => (
          <li key={id}>
            <Icon of={CircleAlert} />
            {title}：{reason}
          </li>
        ))}
      </ul>
    </div>
  )
}
