import type { UpdateState } from '../../host/shell'
import { Button } from '../../ui/Button'
import { ErrorLine } from '../../ui/Field'
import { Modal } from '../../ui/Modal'
import './release-notes.css'
import type { NotesMode } from './updates'

/** Where releases are described, set when the page is built. Without it the links are left out. */
export const releaseSite: string | undefined = import.meta.env.VITE_RELEASE_SITE

interface Props {
  state: UpdateState | null
  mode: NotesMode
  error: string
  onMode: (mode: NotesMode) => void
  onClose: () => void
}

export function ReleaseNotes({ state, mode, error, onMode, onClose }: Props) {
  const recent = mode === 'recent'
  const previous = state?.previousVersion
  const history = state?.history ?? []
  const entries = recent && state?.recent?.length ? state.recent : history
  const heading = recent
    ? previous
      ? `已更新到 v${state.version}`
      : `澄岚云笺 v${state?.version}`
    : '近期更新'

  return (
    <Modal label={heading} className="release-notes" onClose={onClose}>
      <header>
        <h2 className="panel-title num">{heading}</h2>
        {recent && previous && <p className="muted num">自 v{previous} 以来的更新</p>}
      </header>
      <div>
        {entries.length === 0 && <p className="muted">暂无更新记录</p>}
        {entries.map(({ version, items }) => (
          <section key={version}>
            <h3 className="num">
              v{version}
              {releaseSite && (
                <ReleaseLink href={`${releaseSite}/tag/v${version}`}>详情 ↗</ReleaseLink>
              )}
            </h3>
            <ul>
              {items.map(({ type, text }) => (
                <li key={text}>
                  <span className="muted">{type}</span>
                  {text}
                </li>
              ))}
            </ul>
          </section>
        ))}
        {recent && history.length > entries.length && (
          <Button onClick={() => onMode('history')}>查看更早版本</Button>
        )}
      </div>
      <footer>
        <ErrorLine>{error}</ErrorLine>
        {releaseSite && <ReleaseLink href={releaseSite}>查看完整更新内容</ReleaseLink>}
        <Button kind="seal" data-initial-focus onClick={onClose}>
          知道了
        </Button>
      </footer>
    </Modal>
  )
}

function ReleaseLink({ href, children }: { href: string; children: string }) {
  return (
    <a href={href} target="_blank" rel="noreferrer">
      {children}
    </a>
  )
}
