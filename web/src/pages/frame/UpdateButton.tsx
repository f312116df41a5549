import { LoaderCircle, RefreshCw } from 'lucide-react'
import { settingsAddress } from '../../host/addresses'
import { router } from '../../host/router'
import { Button } from '../../ui/Button'
import { Icon } from '../../ui/Icon'
import { useUpdates } from './updates'

export function UpdateButton() {
  const { state, run } = useUpdates()
  const busy = state?.phase === 'checking' || state?.phase === 'downloading'
  const label =
    state?.phase === 'downloaded'
      ? '重启更新'
      : state?.phase === 'downloading'
        ? `下载更新 ${Math.round(state.percent ?? 0)}%`
        : '检查更新'
  const open = () => {
    router.push(settingsAddress('updates'))
    // A program that was not installed cannot update itself; the tab says so.
    if (!busy && state?.enabled !== false) run('check')
  }
  return (
    <Button className="num" onClick={open}>
      {busy ? <Icon of={LoaderCircle} className="spin" /> : <Icon of={RefreshCw} />}
      {label}
    </Button>
  )
}
