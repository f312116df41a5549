import {
  Brush,
  Grid3x3,
  Hand,
  ImagePlus,
  Lasso,
  Maximize,
  Minus,
  MousePointer2,
  PenTool,
  Plus,
  Redo2,
  Spline,
  SquareDashed,
  StickyNote,
  Undo2,
  WandSparkles,
} from 'lucide-react'
import { useCallback, useEffect, useRef, useState } from 'react'
import { pickFiles } from '../canvas/commands/import'
import { addresses } from '../host/addresses'
import { newNote } from '../model/board/objects'
import { toGraph, zoomLabel } from '../model/geometry/view'
import { newId } from '../model/new-id'
import type { Background, Point } from '../model/types'
import type { CanvasSession } from '../store/session'
import { useSession } from '../store/use-session'
import { Button, ButtonLink, IconButton, Tile } from '../ui/Button'
import { ErrorLine } from '../ui/Field'
import '../editors/room/room.css'
import './board.css'
import { BoardStage } from './BoardStage'
import {
  type BoardEditor,
  BoardProvider,
  createBoardEditor,
  useBoard,
  useBoardEditor,
  useBoardState,
} from './board-editor'
import { uploadPictures } from './commands/upload'
import { Filmstrip } from './Filmstrip'
import { Header } from './Header'
import { Inspector } from './Inspector'
import { listenToBoard } from './keys'
import { ObjectBar } from './ObjectBar'
import { OrderBar } from './OrderBar'
import { showBoard, zoomBoard } from './view-commands'

interface Props {
  session: CanvasSession
  request: typeof fetch
  /** After pictures have been put on the board; they are in the graph as well. */
  onUploaded?: () => void
}

/**
 * The board on which pictures were edited before canvases were graphs. What is stored on it can still be worked with; in
 * the program it stands for a canvas that did not open.
 */
export function ItemBoard({ session, request, onUploaded }: Props) {
  const [board] = useState(() => createBoardEditor(session, request))
  const hasPictures = useSession(session, state => state.board.items.length > 0)
  const uploaded = useRef(onUploaded)
  uploaded.current = onUploaded
  const upload = useCallback(
    async (files: readonly File[], at?: Point) => {
      if (await uploadPictures(board, files, at)) uploaded.current?.()
    },
    [board],
  )
  const pick = async () => {
    const files = await pickFiles('image/*', true)
    if (files.length > 0) await upload(files)
  }

  useEffect(() => listenToBoard(board, upload), [board, upload])
  useEffect(() => board.work.dispose, [board])
  useEffect(() => {
    if (hasPictures) board.loadModels()
  }, [board, hasPictures])

  return (
    <BoardProvider value={board}>
      <main
        className="item-board"
        onDragOver={event => {
          if (event.dataTransfer.types.includes('Files')) event.preventDefault()
        }}
        onDrop={event => {
          const files = [...event.dataTransfer.files]
          if (files.length === 0) return
          event.preventDefault()
          upload(files, toGraph(board.viewport.pointOf(event), board.viewport.shown))
        }}
      >
        <Header />
        <div>
          <BoardStage />
          <Rail onUpload={pick} />
          {hasPictures ? <ViewBar /> : <EmptyBoard onUpload={pick} />}
          <ObjectBar />
          <OrderBar />
        </div>
        {hasPictures && <Inspector />}
        <Filmstrip />
      </main>
    </BoardProvider>
  )
}

/** Says why nothing is here: an empty board alone looks like lost work. */
function EmptyBoard({ onUpload }: { onUpload: () => void }) {
  const { session } = useBoardEditor()
  const reason = useSession(session, state => state.status)
  const isUploading = useBoardState(state => state.busy === 'upload')
  return (
    <section className="board-empty">
      <ErrorLine>{reason}</ErrorLine>
      <h2>把图片放进画布，开始创作</h2>
      <p className="secondary">
        拖入图片，或直接按 <kbd>Ctrl</kbd> + <kbd>V</kbd> 粘贴
      </p>
      <div>
        <Button kind="seal" busy={isUploading} onClick={onUpload}>
          上传图片
        </Button>
        <ButtonLink kind="outline" href={addresses.library}>
          返回我的画布
        </ButtonLink>
      </div>
    </section>
  )
}

const tools = [
  { id: 'move', label: '移动', icon: MousePointer2, title: '移动 · V' },
  { id: 'hand', label: '抓手', icon: Hand, title: '抓手 · H' },
  { id: 'subject', label: '智能主体', icon: WandSparkles, title: '智能主体 · Q' },
  { id: 'box', label: '框选', icon: SquareDashed, title: '框选 · M' },
  { id: 'brush', label: '画笔', icon: Brush, title: '画笔 · B' },
  { id: 'pen', label: '钢笔', icon: PenTool, title: '钢笔 · P' },
  { id: 'lasso', label: '套索', icon: Lasso, title: '套索 · L' },
  { id: 'line', label: '线条', icon: Spline, title: '绘制线条' },
] as const

/** In the middle of the stage, as large as other writing on the screen. */
function addNote(board: BoardEditor): void {
  const { size, shown } = board.viewport
  const at = toGraph({ x: size.width / 2, y: size.height / 2 }, shown)
  const note = newNote(newId(), at, shown.scale)
  board.edit(now => ({ ...now, objects: [...now.objects, note] }))
  board.selectObjects([note.id])
}

function Rail({ onUpload }: { onUpload: () => void }) {
  const board = useBoardEditor()
  const current = useBoardState(state => state.tool)
  const hasPictures = useBoard(({ items }) => items.length > 0)
  const isPrecise = useBoardState(state => state.module === 'precision')
  const offered = tools.filter(({ id }) => isPrecise || ['move', 'hand', 'line'].includes(id))
  return (
    <div className="bar room-tools" role="toolbar" aria-label="画布工具">
      <Tile icon={ImagePlus} label="上传" onClick={onUpload} />
      {hasPictures &&
        offered.map(({ id, ...tool }) => (
          <Tile
            key={id}
            {...tool}
            aria-pressed={id === current}
            onClick={() => board.state.setState({ tool: id })}
          />
        ))}
      {hasPictures && (
        <Tile icon={StickyNote} label="笔记" title="添加文字笔记" onClick={() => addNote(board)} />
      )}
    </div>
  )
}

const nextBackground: Readonly<Record<Background, Background>> = {
  dots: 'grid',
  grid: 'plain',
  plain: 'dots',
}

function ViewBar() {
  const board = useBoardEditor()
  const { session } = board
  const zoom = useSession(session, ({ view }) => zoomLabel(view.scale))
  const background = useSession(session, state => state.background)
  const mayUndo = useBoardState(({ past }) => past.length > 0)
  const mayRedo = useBoardState(({ future }) => future.length > 0)
  return (
    <div className="bar zoom-bar" role="toolbar" aria-label="画布视图">
      <IconButton icon={Undo2} label="撤销" disabled={!mayUndo} onClick={board.undo} />
      <IconButton icon={Redo2} label="重做" disabled={!mayRedo} onClick={board.redo} />
      <hr />
      <IconButton icon={Minus} label="缩小" onClick={() => zoomBoard(board, 1 / 1.2)} />
      <output className="num zoom-label">{zoom}</output>
      <IconButton icon={Plus} label="放大" onClick={() => zoomBoard(board, 1.2)} />
      <IconButton icon={Maximize} label="查看全部" onClick={() => showBoard(board)} />
      <IconButton
        icon={Grid3x3}
        label="切换背景"
        onClick={() => session.setBackground(nextBackground[background])}
      />
    </div>
  )
}
