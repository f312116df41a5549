import { useEffect, useState } from 'react'
import type { DesktopBridge, StorageSettings } from '../../host/shell'
import { Button } from '../../ui/Button'
import { ErrorLine } from '../../ui/Field'
import { Checkbox } from '../../ui/Switch'
import { useActions } from '../../ui/use-actions'

/** Where the program keeps its data and puts exported pictures. */
export function StoragePanel() {
  const bridge = window.marvellumDesktop
  if (!bridge) return <p className="page-note">请在桌面软件内选择保存目录</p>
  return <Folders bridge={bridge} />
}

function Folders({ bridge }: { bridge: DesktopBridge }) {
  const [storage, setStorage] = useState<StorageSettings>()
  const { run, busy, error } = useActions()
  const isBusy = busy.size > 0

  /** A closed folder dialog answers nothing; then all stays as it is. */
  const ask = (name: string, command: () => Promise<StorageSettings | null>) =>
    run(name, async () => {
      const answer = await command()
      if (answer) setStorage(answer)
    })
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the panel opens
  useEffect(() => {
    ask('storage', () => bridge.storage())
  }, [])

  const pending = storage?.pendingDataRoot
  const folders = [
    { kind: 'data', label: '画布与模型数据', path: pending || storage?.dataRoot },
    { kind: 'export', label: '导出图片', path: storage?.exportRoot },
  ] as const
  return (
    <div className="setting-rows">
      {folders.map(({ kind, label, path }) => (
        <div key={kind} className="setting-row">
          <div>
            <h2>{label}</h2>
            <p className="clip" title={path}>
              {path ?? '正在读取…'}
            </p>
          </div>
          <Button
            kind="outline"
            aria-label={`更改目录：${label}`}
            busy={busy.has(kind)}
            disabled={isBusy && !busy.has(kind)}
            onClick={() => ask(kind, () => bridge.chooseDirectory(kind))}
          >
            更改目录
          </Button>
        </div>
      ))}
      {pending && (
        <div className="setting-row">
          <p>
            {storage.usesPendingData
              ? '该目录已有画布，重启后改用它们；当前画布不会带过去'
              : '重启后迁移到新目录，原目录保留备份。'}
          </p>
          <Button
            kind="seal"
            disabled={isBusy}
            onClick={() => run('restart', () => bridge.restart())}
          >
            {storage.usesPendingData ? '重启' : '重启并迁移'}
          </Button>
        </div>
      )}
      <div className="setting-row">
        <Checkbox
          checked={storage?.askExportLocation ?? true}
          disabled={isBusy || !storage}
          onChange={on => ask('prompt', () => bridge.setExportPrompt(on))}
        >
          每次导出时选择文件位置
        </Checkbox>
      </div>
      <ErrorLine>{error}</ErrorLine>
    </div>
  )
}
