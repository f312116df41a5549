import { useBoard, useBoardEditor, useBoardState } from './board-editor'
import { showBoard } from './view-commands'

/** All pictures of the board; one of them can be looked for here. */
export function Filmstrip() {
  const board = useBoardEditor()
  const items = useBoard(state => state.items)
  const selectedId = useBoardState(state => state.selectedId)
  return (
    <section className="board-filmstrip" aria-label="画布内容">
      <h2>
        画布内容
        {items.length > 0 && <span className="muted num">{items.length} 张图片</span>}
      </h2>
      {items.length === 0 && <p className="muted">原图、素材与每次生成的结果，都会保留在这里</p>}
      {items.map((item, i) => (
        <button
          key={item.id}
          type="button"
          aria-label={`图片 ${i + 1}`}
          aria-pressed={item.id === selectedId}
          data-hidden={!item.visible || undefined}
          onClick={() => {
            board.select(item.id)
            showBoard(board, [item])
          }}
        >
          <img src={board.assetUrl(item.assetId)} alt="" />
        </button>
      ))}
    </section>
  )
}
