import { RefreshCw } from 'lucide-react'
import { deleteHistoryEntry, type HistoryEntry, readHistoryEntry } from '../../api/history'
import { addresses } from '../../host/addresses'
import type { CanvasRuntime } from '../../host/runtime'
import { Button, ButtonLink } from '../../ui/Button'
import { ErrorLine } from '../../ui/Field'
import { useDialog } from '../../ui/use-dialog'
import './history.css'
import { Record } from './Record'
import { useHistory } from './use-history'
import { WorkCard } from './WorkCard'

/** All finished works, newest first. */
export function HistoryPage({ runtime: { request } }: { runtime: CanvasRuntime }) {
  const { entries, isLoading, error, hasMore, refresh, loadMore, replace, remove } =
    useHistory(request)
  const record = useDialog<HistoryEntry>()
  const opened = record.open && entries.find(({ id }) => id === record.value?.id)
  const isEmpty = entries.length === 0
  return (
    <main className="page">
      <header>
        <h1 className="page-title">历史记录</h1>
        <Button className="refresh" icon={RefreshCw} onClick={refresh}>
          刷新历史记录
        </Button>
      </header>
      {isEmpty && isLoading && <p className="say">正在读取历史记录…</p>}
      {isEmpty && !isLoading && !error && (
        <div className="say">
          <p>还没有创作记录</p>
          <ButtonLink kind="seal" href={addresses.editor}>
            新建画布
          </ButtonLink>
        </div>
      )}
      <ul className="works">
        {entries.map(entry => (
          <li key={entry.id}>
            <WorkCard entry={entry} onOpen={record.show} />
          </li>
        ))}
      </ul>
      {error && (
        <div className="say history-error">
          <ErrorLine>{error}</ErrorLine>
          <Button kind="outline" onClick={isEmpty ? refresh : loadMore}>
            重试
          </Button>
        </div>
      )}
      {hasMore && !error && (
        <footer className="more-works">
          <Button kind="outline" busy={isLoading} onClick={loadMore}>
            {isLoading ? '正在读取…' : '加载更多'}
          </Button>
        </footer>
      )}
      {opened && (
        <Record
          key={record.key}
          entry={opened}
          request={request}
          onFetched={() => readHistoryEntry(request, opened.id).then(replace, () => {})}
          onDelete={async () => {
            await deleteHistoryEntry(request, opened.id)
            remove(opened.id)
          }}
          onClose={record.close}
        />
      )}
    </main>
  )
}
