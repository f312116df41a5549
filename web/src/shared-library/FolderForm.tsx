import { useEffect, useState } from 'react'
import { type LibraryConfig, libraryRequest } from '../api/library'
import { sharedTextLimits } from '../model/library/texts'
import { Button } from '../ui/Button'
import { Field } from '../ui/Field'
import { TextField } from '../ui/TextField'
import type { Actions } from '../ui/use-actions'
import { Foot } from './Foot'
import './library-form.css'

interface Props {
  request: typeof fetch
  actions: Actions
  onSaved?: (config: LibraryConfig) => void
}

/** Which folder is the shared library, and the name under which this installation publishes. */
export function FolderForm({ request, actions, onSaved }: Props) {
  const { run, busy } = actions
  const [saved, setSaved] = useState<LibraryConfig>()
  /** What was typed stays, even when what is saved arrives later. */
  const [typed, setTyped] = useState<Partial<LibraryConfig>>({})
  const form = { sharedLibraryRoot: '', authorName: '', ...saved, ...typed }
  const bridge = window.marvellumDesktop
  const isConnected = Boolean(saved?.sharedLibraryRoot)
  const hasFolder = form.sharedLibraryRoot.trim() !== ''
  const isSaving = busy.has('config')

  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the form opens
  useEffect(() => {
    libraryRequest<LibraryConfig>(request, 'config').then(setSaved, error =>
      actions.fail(error.message),
    )
  }, [request])

  const change = (fields: Partial<LibraryConfig>) => setTyped(last => ({ ...last, ...fields }))
  const choose = async () => {
    const answer = await bridge?.chooseSharedDirectory()
    if (!answer?.sharedLibraryRoot) return
    const { sharedLibraryRoot, authorName } = answer
    change({ sharedLibraryRoot, ...(authorName && { authorName }) })
  }
  const save = () =>
    run('config', async () => {
      const config = await libraryRequest<LibraryConfig>(request, 'config', form)
      setSaved(config)
      setTyped({})
      onSaved?.(config)
      return config.sharedLibraryRoot ? '已连接共享资源库' : '已断开共享资源库'
    })

  return (
    <form
      className="library-form"
      onSubmit={event => {
        event.preventDefault()
        save()
      }}
    >
      <div>
        {!isConnected && (
          <p className="secondary">
            选一个几台电脑都能打开的文件夹，例如共享盘或同步盘。素材、提示词和画布放进去，其他电脑就能取用。
          </p>
        )}
        <div className="library-folder">
          <Field label="共享目录">
            {control => (
              <TextField
                {...control}
                data-initial-focus
                placeholder="/mnt/nas/lumetra"
                value={form.sharedLibraryRoot}
                onChange={event => change({ sharedLibraryRoot: event.target.value })}
              />
            )}
          </Field>
          {bridge && (
            <Button disabled={busy.size > 0} onClick={() => run('choose', choose)}>
              选择目录
            </Button>
          )}
        </div>
        <Field label="发布人昵称">
          {control => (
            <TextField
              {...control}
              required={hasFolder}
              maxLength={sharedTextLimits.author}
              value={form.authorName}
              onChange={event => change({ authorName: event.target.value })}
            />
          )}
        </Field>
      </div>
      <Foot actions={actions}>
        <Button
          type="submit"
          kind="seal"
          busy={isSaving}
          disabled={!isSaving && (busy.size > 0 || (!hasFolder && !isConnected))}
        >
          {isSaving ? '正在检查…' : isConnected && !hasFolder ? '断开连接' : '测试并保存'}
        </Button>
      </Foot>
    </form>
  )
}
