import { removeLayers } from '../model/board/board'
import { isComposing, takesKeys } from '../ui/keys'
import type { BoardEditor, BoardTool } from './board-editor'
import { orderEdit } from './commands/order'
import { showBoard } from './view-commands'

const tools: Readonly<Record<string, BoardTool>> = {
  v: 'move',
  h: 'hand',
  q: 'subject',
  m: 'box',
  b: 'brush',
  p: 'pen',
  l: 'lasso',
}

export function removeSelected(board: BoardEditor): void {
  const { selectedId, objectIds } = board.state.getState()
  const ids = new Set(selectedId ? [selectedId] : objectIds)
  if (ids.size > 0) board.edit(now => removeLayers(now, ids))
}

function stepPicture(board: BoardEditor, step: number): void {
  const { items } = board.session.state.getState().board
  if (items.length === 0) return
  const { selectedId } = board.state.getState()
  const at = items.findIndex(({ id }) => id === selectedId)
  const next = items[(Math.max(at, step > 0 ? -1 : 0) + step + items.length) % items.length]
  board.select(next.id)
  showBoard(board, [next])
}

/** False for a key that means nothing here. */
function actOn(board: BoardEditor, event: KeyboardEvent): boolean {
  const { state, undo, redo, select, selected } = board
  const key = event.key.toLowerCase()
  if (event.ctrlKey || event.metaKey) {
    if (key === 'z') event.shiftKey ? redo() : undo()
    else if (key === 'y') redo()
    else return false
    return true
  }
  if (event.altKey) return false
  const { tool } = state.getState()
  if (key === 'v' || key === 'h') state.setState({ tool: tools[key] })
  else if (tools[key]) state.setState({ tool: tools[key], module: 'precision' })
  else if (key === 'arrowleft' || key === 'arrowright')
    stepPicture(board, key === 'arrowleft' ? -1 : 1)
  else if (key === 'delete' || key === 'backspace') removeSelected(board)
  else if (key === 'enter') {
    const isMoved = tool === 'move' && selected()?.kind === 'material'
    if (isMoved) orderEdit(board)
    state.setState({ tool: 'move' })
  } else if (key === 'escape') {
    if (tool === 'move') select(null)
    state.setState({ tool: 'move', crop: null })
  } else return false
  return true
}

/** Keys and pasted pictures of the board, until the returned function is called. */
export function listenToBoard(board: BoardEditor, onUpload: (files: File[]) => void): () => void {
  const ended = new AbortController()
  const { signal } = ended
  let before: BoardTool | undefined
  const release = () => {
    if (before) board.state.setState({ tool: before })
    before = undefined
  }
  const isForBoard = ({ target, defaultPrevented }: Event) =>
    !defaultPrevented && !takesKeys(target) && !document.querySelector('[aria-modal="true"]')

  window.addEventListener(
    'keydown',
    event => {
      if (isComposing(event) || !isForBoard(event)) return
      const isOnButton = event.target instanceof Element && event.target.closest('button, a')
      if (event.key === ' ' && !isOnButton) {
        before ??= board.state.getState().tool
        board.state.setState({ tool: 'hand' })
        event.preventDefault()
      } else if (!(isOnButton && event.key === 'Enter') && actOn(board, event))
        event.preventDefault()
    },
    { signal },
  )
  window.addEventListener('keyup', event => event.key === ' ' && release(), { signal })
  window.addEventListener('blur', release, { signal })
  window.addEventListener(
    'paste',
    event => {
      const files = [...(event.clipboardData?.files ?? [])]
      if (!isForBoard(event) || files.length === 0) return
      event.preventDefault()
      onUpload(files)
    },
    { signal },
  )
  return () => ended.abort()
}
