import { ChevronDown, Download, Settings } from 'lucide-react'
import { addresses } from '../host/addresses'
import { router } from '../host/router'
import type { BoardModule } from '../model/board/modules'
import { useSession } from '../store/use-session'
import { Button, ButtonLink } from '../ui/Button'
import { Menu } from '../ui/Menu'
import { useBoardEditor, useBoardState, useSelectedItem } from './board-editor'

const modules: Readonly<Record<BoardModule, string>> = {
  precision: '精准编辑',
  expand: '扩图',
  enhance: '超清修复',
}

export function Header() {
  const board = useBoardEditor()
  const { session } = board
  const canvasId = useSession(session, state => state.canvasId)
  const title = useSession(session, state => state.title)
  const current = useBoardState(state => state.module)
  const item = useSelectedItem()
  return (
    <header className="board-header">
      <h1 className="panel-title">AI 改图</h1>
      <nav aria-label="改图方式">
        {Object.entries(modules).map(([id, label]) => (
          <button
            key={id}
            type="button"
            aria-pressed={id === current}
            disabled={!item}
            onClick={() => board.state.setState({ module: id as BoardModule, tool: 'move' })}
          >
            {label}
          </button>
        ))}
      </nav>
      <SaveState />
      <Menu
        label="画布管理"
        entries={[
          { label: '画布库', onChoose: () => router.push(addresses.library) },
          { label: '新建画布', onChoose: () => router.push(addresses.editor) },
          { label: '恢复任务', disabled: !canvasId, onChoose: board.jobs.resume },
        ]}
      >
        {trigger => (
          <Button icon={ChevronDown} title="画布管理" {...trigger}>
            {title || '画布管理'}
          </Button>
        )}
      </Menu>
      <ButtonLink icon={Settings} href={addresses.settings}>
        模型与服务设置
      </ButtonLink>
      {item ? (
        <a
          className="btn is-outline"
          href={board.assetUrl(item.assetId)}
          download={`${item.id}.png`}
        >
          下载图片
        </a>
      ) : (
        <Button icon={Download} disabled>
          下载图片
        </Button>
      )}
    </header>
  )
}

/** Whether everything is stored; the last message says more. */
function SaveState() {
  const { session } = useBoardEditor()
  const isOpening = useSession(session, state => state.opening)
  const isSaving = useSession(session, state => state.pendingSaves > 0)
  const isBusy = useBoardState(state => state.busy !== null)
  const message = useSession(session, state => state.saveError?.message || state.status)
  const hasPictures = useSession(session, state => state.board.items.length > 0)
  const state = isOpening ? '正在加载' : isSaving || isBusy ? '处理中' : '自动保存'
  return (
    <p className="secondary clip" role="status" title={message}>
      {state}
      {hasPictures && message && ` · ${message}`}
    </p>
  )
}
