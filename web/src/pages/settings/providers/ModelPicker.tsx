import { Search } from 'lucide-react'
import { useState } from 'react'
import type { ApiConnection, GatewayModels } from '../../../api/settings'
import { addModels } from '../../../store/settings/add-models'
import type { Settings } from '../../../store/settings/settings'
import { Button } from '../../../ui/Button'
import { Dialog } from '../../../ui/Dialog'
import { ErrorLine } from '../../../ui/Field'
import { Checkbox } from '../../../ui/Switch'
import { TextField } from '../../../ui/TextField'
import type { Actions } from '../../../ui/use-actions'

interface Props {
  open: boolean
  connection: ApiConnection
  list: GatewayModels
  settings: Settings
  actions: Actions
  onClose: () => void
}

/** Lets the user choose among the models that a gateway offers. */
export function ModelPicker({ open, connection, list, settings, actions, onClose }: Props) {
  const offered = [...new Set(list.models)]
  const [chosen, setChosen] = useState<ReadonlySet<string>>(new Set())
  const [search, setSearch] = useState('')
  const isBusy = actions.busy.has('pick')
  const wanted = search.trim().toLowerCase()
  const isFound = (id: string) => id.toLowerCase().includes(wanted)
  const found = offered.filter(isFound)
  const hasAll = found.length > 0 && found.every(id => chosen.has(id))

  const choose = (ids: string[], isChosen: boolean) => {
    const next = new Set(chosen)
    for (const id of ids) {
      if (isChosen) next.add(id)
      else next.delete(id)
    }
    setChosen(next)
  }
  const add = async () => {
    const isDone = await actions.run('pick', async () => {
      const ids = offered.filter(id => chosen.has(id))
      const { added, mended } = await addModels(settings, connection, ids, list.videoSeries)
      if (added > 0) return `已从「${connection.name}」添加 ${added} 个模型`
      return mended > 0 ? `已补全 ${mended} 个视频模型的时长选项` : '所选模型已绑定，无需重复添加'
    })
    if (isDone) onClose()
  }

  return (
    <Dialog
      open={open}
      title={`选择模型 · ${connection.name}`}
      onClose={onClose}
      footer={
        <>
          <ErrorLine>{actions.error}</ErrorLine>
          <Button onClick={onClose}>稍后</Button>
          <Button kind="seal" busy={isBusy} disabled={chosen.size === 0} onClick={add}>
            添加所选 {chosen.size} 个模型
          </Button>
        </>
      }
    >
      <p className="secondary">已识别的视频模型会归入对应系列，请在「模型」中确认协议后启用。</p>
      <div className="list-head">
        <span className="num">连接成功 · 共 {offered.length} 个模型</span>
        <TextField
          type="search"
          icon={Search}
          placeholder="搜索模型"
          aria-label="搜索模型"
          value={search}
          onChange={event => setSearch(event.target.value)}
        />
        <Button disabled={isBusy || found.length === 0} onClick={() => choose(found, !hasAll)}>
          {hasAll ? '取消全选' : '全选'}
        </Button>
      </div>
      <ul className="picks">
        {found.length === 0 && <li className="none muted">没有匹配的模型</li>}
        {offered.map(id => (
          <li key={id} title={id} className={isFound(id) ? undefined : 'is-other'}>
            <Checkbox
              checked={chosen.has(id)}
              disabled={isBusy}
              onChange={isChosen => choose([id], isChosen)}
            >
              <span className="clip">{id}</span>
            </Checkbox>
          </li>
        ))}
      </ul>
    </Dialog>
  )
}
