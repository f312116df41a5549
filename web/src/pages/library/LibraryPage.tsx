import { Library, Plus, Search, SlidersHorizontal } from 'lucide-react'
import { useCallback, useEffect, useState } from 'react'
import { awaitsResults, deleteCanvas, listCanvases } from '../../api/canvases'
import { messageOf } from '../../api/request'
import { addresses } from '../../host/addresses'
import type { CanvasRuntime } from '../../host/runtime'
import type { CanvasDocument } from '../../model/types'
import { SharedLibrary } from '../../shared-library/SharedLibrary'
import { Button, ButtonLink } from '../../ui/Button'
import { ConfirmDeletion } from '../../ui/Confirm'
import { ErrorLine } from '../../ui/Field'
import { Link } from '../../ui/Link'
import { TextField } from '../../ui/TextField'
import { TrimMarks } from '../../ui/TrimMarks'
import { CanvasCard } from './CanvasCard'
import './library.css'

export function LibraryPage({ runtime }: { runtime: CanvasRuntime }) {
  const { request, settingsHref } = runtime
  const [canvases, setCanvases] = useState<CanvasDocument[]>()
  const [unreadable, setUnreadable] = useState<string[]>([])
  const [error, setError] = useState('')
  const [search, setSearch] = useState('')
  const [deleting, setDeleting] = useState<{ canvas: CanvasDocument; isAwaiting: boolean }>()
  const [isSharedOpen, setSharedOpen] = useState(false)

  useEffect(() => {
    listCanvases(request).then(
      list => {
        setCanvases(list.canvases)
        setUnreadable(list.unreadable)
      },
      failure => setError(messageOf(failure, '画布读取失败')),
    )
  }, [request])

  const wanted = search.trim().toLowerCase()
  const isFound = ({ title }: CanvasDocument) => title.toLowerCase().includes(wanted)
  const isEmpty = canvases?.length === 0
  const replace = useCallback((changed: CanvasDocument) => {
    setCanvases(all => all?.map(canvas => (canvas.id === changed.id ? changed : canvas)))
  }, [])
  const askToDelete = async (canvas: CanvasDocument) => {
    const isAwaiting = await awaitsResults(request, canvas).catch(() => false)
    setDeleting({ canvas, isAwaiting })
  }
  const remove = async ({ id }: CanvasDocument) => {
    await deleteCanvas(request, id)
    setCanvases(all => all?.filter(canvas => canvas.id !== id))
  }

  return (
    <main className="page">
      <header>
        <h1 className="page-title">全部画布</h1>
        {canvases && !isEmpty && (
          <TextField
            type="search"
            icon={Search}
            className="find"
            placeholder="搜索画布"
            aria-label="搜索画布"
            value={search}
            onChange={event => setSearch(event.target.value)}
          />
        )}
        <Button icon={Library} onClick={() => setSharedOpen(true)}>
          共享资源库
        </Button>
        <ButtonLink icon={SlidersHorizontal} href={settingsHref}>
          模型与服务设置
        </ButtonLink>
        <ButtonLink kind={isEmpty ? 'outline' : 'seal'} icon={Plus} href={addresses.editor}>
          新建画布
        </ButtonLink>
      </header>
      <ErrorLine>{error}</ErrorLine>
      {unreadable.length > 0 && (
        <ErrorLine>{`以下画布文件已损坏，无法读取，原文件已保留：${unreadable.join('、')}`}</ErrorLine>
      )}
      {!canvases && !error && <p className="page-note loading">正在读取画布…</p>}
      {isEmpty && (
        <Link className="first-canvas" href={addresses.editor}>
          创建第一张画布
          <TrimMarks />
        </Link>
      )}
      {canvases && !isEmpty && !canvases.some(isFound) && (
        <p className="page-note">没有找到匹配的画布</p>
      )}
      <ul className="wall">
        {canvases?.map(canvas => (
          // Hidden rather than taken away: a cover is costly to draw again.
          <li key={canvas.id} hidden={!isFound(canvas)}>
            <CanvasCard
              canvas={canvas}
              request={request}
              onChange={replace}
              onDelete={askToDelete}
            />
          </li>
        ))}
      </ul>
      {deleting && (
        <ConfirmDeletion
          question={deletionQuestion(deleting.canvas, deleting.isAwaiting)}
          onDelete={() => remove(deleting.canvas)}
          onClose={() => setDeleting(undefined)}
        />
      )}
      {isSharedOpen && <SharedLibrary request={request} onClose={() => setSharedOpen(false)} />}
    </main>
  )
}

function deletionQuestion({ title }: CanvasDocument, isAwaiting: boolean): string {
  const question = `确定删除画布「${title}」吗？其中的图片和视频会一起永久删除，历史记录里也不再保留。`
  return isAwaiting
    ? `${question}还有结果没有取回，可能已经付费，请先打开画布或在历史记录中查询。`
    : question
}
