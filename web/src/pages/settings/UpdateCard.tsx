import type { UpdateState } from '../../host/shell'
import { Button } from '../../ui/Button'
import { ErrorLine } from '../../ui/Field'
import { Switch } from '../../ui/Switch'
import { releaseSite } from '../frame/ReleaseNotes'
import { useUpdates } from '../frame/updates'

export function UpdateCard() {
  if (!window.marvellumDesktop) return <p className="page-note">请在桌面软件中使用更新功能</p>
  return <Updates />
}

function Updates() {
  const { state, error, run, setAutoDownload, showNotes } = useUpdates()
  const { label, action } = nextStep(state)
  const isBusy = state?.phase === 'checking' || state?.phase === 'downloading'
  const percent = Math.round(state?.percent ?? 0)

  return (
    <div className="setting-rows">
      <div className="setting-row updates">
        <img src="/icon.svg" width={40} height={40} alt="" />
        <div>
          <h2>澄岚云笺</h2>
          <p className="num">版本 {state?.version ? `v${state.version}` : '…'}</p>
        </div>
        <Button kind="seal" disabled={!state?.enabled || isBusy} onClick={() => run(action)}>
          {label}
        </Button>
      </div>
      <div className="setting-row update-state">
        <p role="status" className="num">
          {statusOf(state)}
        </p>
        {state?.phase === 'downloading' && (
          <progress aria-label="更新下载进度" max={100} value={percent} />
        )}
        <ErrorLine>{error || state?.error}</ErrorLine>
      </div>
      <div className="setting-row">
        <h2>自动下载更新</h2>
        <Switch
          label="自动下载更新"
          checked={state?.autoDownload ?? true}
          disabled={!state}
          onChange={setAutoDownload}
        />
      </div>
      <footer>
        {releaseSite && (
          <>
            <ReleaseLink href={releaseSite.replace(/\/releases\/?$/, '')}>GitHub</ReleaseLink>
            <ReleaseLink href={releaseSite}>更新日志</ReleaseLink>
          </>
        )}
        <Button onClick={showNotes}>近期更新</Button>
      </footer>
    </div>
  )
}

function ReleaseLink({ href, children }: { href: string; children: string }) {
  return (
    <a className="btn is-word" href={href} target="_blank" rel="noreferrer">
      {children}
    </a>
  )
}

function nextStep(state: UpdateState | null) {
  switch (state?.phase) {
    case 'downloaded':
      return { label: '重启并更新', action: 'install' } as const
    case 'downloading':
      return { label: '更新中…', action: 'download' } as const
    case 'checking':
      return { label: '检查中…', action: 'check' } as const
    default:
      return state?.targetVersion
        ? ({ label: '下载更新', action: 'download' } as const)
        : ({ label: '检查更新', action: 'check' } as const)
  }
}

const megabytes = (bytes = 0) => (bytes / 1048576).toFixed(1)

function statusOf(state: UpdateState | null): string {
  if (!state) return '正在读取更新状态…'
  const { enabled, phase, targetVersion, percent = 0, transferred, total } = state
  if (phase === 'downloading') {
    const size = total ? ` · ${megabytes(transferred)} / ${megabytes(total)} MB` : ''
    return `正在后台下载新版本… ${Math.round(percent)}%${size}`
  }
  if (phase === 'downloaded') return '更新已下载。准备好后点击“重启并更新”。'
  if (!enabled) return '请在安装版中检查更新'
  if (phase === 'error')
    return releaseSite ? '更新失败，可重试或前往 GitHub 下载' : '更新失败，请重试'
  if (targetVersion) return `检测到新版本：v${targetVersion}`
  return phase === 'checking' ? '正在检查新版本…' : '当前已是最新版本'
}
