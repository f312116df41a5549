import { Library, LogOut, Share2 } from 'lucide-react'
import { useEffect } from 'react'
import { rest } from '../../api/rest'
import { useEditor } from '../../canvas/editor'
import { useSession } from '../../store/use-session'
import { Button, ButtonLink, IconButton } from '../../ui/Button'
import { Menu } from '../../ui/Menu'

/** A save under way is waited for that long; then the page asks about unsaved work. */
const longestSave = 3000

/** Which canvas this is, here and in the window's title. */
export function CanvasName() {
  const { session } = useEditor()
  const title = useSession(session, state => state.title)
  useEffect(() => {
    if (!title) return
    const program = document.title
    document.title = `${title} · ${program}`
    return () => {
      document.title = program
    }
  }, [title])
  return title && <h1 className="bar canvas-name clip">{title}</h1>
}

/** What leads from a canvas to other places. */
export function CanvasBar({ libraryHref }: { libraryHref: string }) {
  const { session, open } = useEditor()
  const isEditable = useSession(session, ({ editable }) => editable)
  const hasContent = useSession(
    session,
    ({ canvasId, opening, graph }) =>
      canvasId !== null && !opening && graph.nodes.length + (graph.notes?.length ?? 0) > 0,
  )
  const entries = [
    {
      label: '发布整张画布',
      disabled: !hasContent,
      onChoose: () => open({ what: 'library', publishes: 'canvas' }),
    },
  ]
  return (
    <div className="bar canvas-chrome" role="group" aria-label="画布界面">
      {isEditable && (
        <>
          <Button icon={Library} onClick={() => open({ what: 'library' })}>
            共享资源库
          </Button>
          <Menu label="画布分享菜单" entries={entries}>
            {trigger => <IconButton {...trigger} icon={Share2} label="画布分享菜单" />}
          </Menu>
          <hr />
        </>
      )}
      <ButtonLink
        icon={LogOut}
        href={libraryHref}
        title="退出画布，返回画布库"
        before={() => Promise.race([session.edit(graph => graph), rest(longestSave)])}
      >
        退出画布
      </ButtonLink>
    </div>
  )
}
