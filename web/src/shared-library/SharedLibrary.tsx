import { ArrowLeft, FolderCog, RefreshCw, X } from 'lucide-react'
import { useEffect, useState } from 'react'
import { type LibraryConfig, libraryPageSize, libraryRequest } from '../api/library'
import type { Editor } from '../canvas/editor'
import type { SharedItem, WorkflowScope } from '../model/library/items'
import { Button, IconButton } from '../ui/Button'
import { Modal } from '../ui/Modal'
import { useActions } from '../ui/use-actions'
import { BatchQuestion } from './BatchQuestion'
import { Detail } from './Detail'
import { EditItem } from './EditItem'
import { Filters, noFilters } from './Filters'
import { FolderForm } from './FolderForm'
import { Foot } from './Foot'
import { ManagingFoot } from './ManagingFoot'
import { Pages } from './Pages'
import { Publish } from './Publish'
import { Shelf } from './Shelf'
import './shared-library.css'
import { useListing } from './use-listing'
import { useManaging } from './use-managing'

interface Props {
  request: typeof fetch
  /** The canvas that it was opened over. */
  editor?: Editor
  /** Opens with publishing this of it. */
  publishes?: WorkflowScope
  onClose: () => void
}

const scopeTitles = { group: '发布节点组', canvas: '发布整张画布' }

type View = 'list' | 'settings' | 'publish' | 'item' | 'edit'

/** What the users of several machines share, in one dialog. */
export function SharedLibrary({ request, editor, publishes, onClose }: Props) {
  const actions = useActions()
  const managing = useManaging(request, actions)
  const [config, setConfig] = useState<LibraryConfig>()
  const [configError, setConfigError] = useState('')
  const [view, setView] = useState<View>(publishes ? 'publish' : 'list')
  /** Until the list is seen, publishing means what the dialog was opened for. */
  const [scope, setScope] = useState(publishes)
  const [item, setItem] = useState<SharedItem>()
  const [filters, setFilters] = useState(noFilters)
  const [offset, setOffset] = useState(0)
  const isConnected = Boolean(config?.sharedLibraryRoot)
  const isBusy = actions.busy.size > 0
  const query = { ...filters, deleted: managing.isDeletedView, offset }
  const listing = useListing(request, query, isConnected && view === 'list')
  const { latest, isCurrent } = listing
  const { total = 0 } = latest ?? {}

  const show = (next: View) => {
    actions.clear()
    setView(next)
  }
  if (view === 'list' && scope) setScope(undefined)

  useEffect(() => {
    libraryRequest<LibraryConfig>(request, 'config').then(
      answer => {
        setConfig(answer)
        if (!answer.sharedLibraryRoot) setView('settings')
      },
      error => {
        setConfigError(error.message)
        setView('list')
      },
    )
  }, [request])

  // The last item of the last page may have gone.
  const lastOffset = Math.max(0, Math.ceil(total / libraryPageSize) - 1) * libraryPageSize
  useEffect(() => {
    if (isCurrent && offset > lastOffset) setOffset(lastOffset)
  }, [isCurrent, offset, lastOffset])

  const filter = (change: Partial<typeof filters>) => {
    const next = { ...filters, ...change }
    setOffset(0)
    if (JSON.stringify(next) !== JSON.stringify(filters)) managing.clear()
    setFilters(next)
  }
  const stepBack = () => {
    if (isBusy) return
    if (view !== 'list' && isConnected) show('list')
    else if (managing.isOn) managing.end()
    else onClose()
  }

  const titles: Readonly<Record<View, string>> = {
    list: managing.isDeletedView ? '最近删除' : '共享资源库',
    settings: '共享资源库设置',
    publish: scope ? scopeTitles[scope] : '发布到共享库',
    item: item?.title ?? '',
    edit: '整理资源',
  }
  const items = isCurrent ? latest?.items : undefined
  const hasFilter = Object.values(filters).some(Boolean)
  const empty = hasFilter
    ? '没有匹配的资源'
    : managing.isDeletedView
      ? '没有可恢复的资源'
      : '共享资源库暂无内容'
  const pages = total > libraryPageSize && (
    <Pages offset={offset} total={total} onTurn={setOffset} />
  )
  const shared = { request, actions, editor }
  return (
    <Modal label={titles[view]} className={`shared-library is-${view}`} firm onClose={stepBack}>
      <header>
        {view !== 'list' && view !== 'edit' && isConnected && (
          <IconButton icon={ArrowLeft} label="返回资源库" disabled={isBusy} onClick={stepBack} />
        )}
        <h2 className="panel-title clip">{titles[view]}</h2>
        {view === 'list' && latest && <span className="muted num">{total}</span>}
        {view === 'item' && item?.kind === 'template' && <small className="muted">只读预览</small>}
        <span />
        {view === 'item' && item?.canEdit && (
          <Button disabled={isBusy} onClick={() => show('edit')}>
            整理资源
          </Button>
        )}
        {view === 'list' && (
          <ListTools
            isConnected={isConnected}
            managing={managing}
            onRefresh={listing.refresh}
            onView={show}
          />
        )}
        <IconButton
          icon={X}
          label="关闭共享资源库"
          title="关闭"
          disabled={isBusy}
          onClick={onClose}
        />
      </header>

      {view === 'list' && (
        <>
          <Filters filters={filters} listed={latest} onChange={filter} />
          <div className="library-body">
            <Shelf
              key={listing.recoveries}
              items={items}
              error={listing.error || configError}
              empty={empty}
              managing={managing}
              onOpen={opened => {
                setItem(opened)
                show('item')
              }}
            />
          </div>
          {managing.isOn ? (
            <ManagingFoot
              items={items ?? []}
              managing={managing}
              actions={actions}
              error={items?.length ? listing.error : ''}
            >
              {pages}
            </ManagingFoot>
          ) : (
            <Foot actions={actions} error={items?.length ? listing.error : ''}>
              {pages}
            </Foot>
          )}
        </>
      )}
      {view === 'settings' && (
        <FolderForm
          {...shared}
          onSaved={saved => {
            setConfig(saved)
            if (saved.sharedLibraryRoot) setView(scope ? 'publish' : 'list')
          }}
        />
      )}
      {view === 'publish' && config && (
        <Publish
          {...shared}
          scope={scope}
          onPublished={() => {
            filter(noFilters)
            setView('list')
          }}
        />
      )}
      {view === 'item' && item && (
        <Detail
          key={item.id}
          {...shared}
          item={item}
          onDelete={() => managing.ask({ action: 'delete', items: [item], isOpenItem: true })}
          onClose={onClose}
        />
      )}
      {view === 'edit' && item && (
        <EditItem
          {...shared}
          item={item}
          onSaved={saved => {
            setItem(saved)
            setView('item')
          }}
          onCancel={() => show('item')}
        />
      )}
      {managing.question && (
        <BatchQuestion
          question={managing.question}
          managing={managing}
          actions={actions}
          onDone={() => {
            setView('list')
            listing.refresh()
          }}
        />
      )}
    </Modal>
  )
}

interface ToolsProps {
  isConnected: boolean
  managing: ReturnType<typeof useManaging>
  onRefresh: () => void
  onView: (view: View) => void
}

function ListTools({ isConnected, managing, onRefresh, onView }: ToolsProps) {
  return (
    <>
      <IconButton icon={RefreshCw} label="刷新" disabled={!isConnected} onClick={onRefresh} />
      {managing.isOn ? (
        <>
          <Button onClick={managing.toggleDeletedView}>
            {managing.isDeletedView ? '返回共享库' : '最近删除'}
          </Button>
          <Button kind="outline" onClick={managing.end}>
            完成
          </Button>
        </>
      ) : (
        <>
          <IconButton icon={FolderCog} label="共享目录设置" onClick={() => onView('settings')} />
          {isConnected && <Button onClick={managing.begin}>管理</Button>}
          <Button kind="seal" disabled={!isConnected} onClick={() => onView('publish')}>
            发布
          </Button>
        </>
      )}
    </>
  )
}
