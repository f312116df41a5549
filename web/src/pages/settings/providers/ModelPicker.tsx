import { Search } from 'lucide-react'
import { useState } from 'react'
import type { ApiConnection, GatewayModels } from '../../../api/settings'
import { type AddedModels, addModels } from '../../../store/settings/add-models'
import { kindLabels } from '../../../store/settings/gateways'
import { namedKind } from '../../../store/settings/model-names'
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

const longestRefusals = 3

/** Names the models that could not be added; all of them stay chosen. */
function refusalText({ added, refused }: AddedModels): string {
  const reasons = refused.slice(0, longestRefusals).map(({ error }) => error)
  const rest = refused.length > longestRefusals ? '…' : ''
  return `已添加 ${added} 个模型，${refused.length} 个未能添加。${reasons.join('；')}${rest}`
}

const kinds = ['image', 'video', 'audio', 'chat', undefined] as const

const kindOf = (id: string, { videoSeries }: GatewayModels) =>
  Object.hasOwn(videoSeries, id) ? 'video' : namedKind(id)

/** Lets the user choose among the models that a gateway offers, often hundreds in no order. */
export function ModelPicker({ open, connection, list, settings, actions, onClose }: Props) {
  const offered = [...new Set(list.models)]
  const [chosen, setChosen] = useState<ReadonlySet<string>>(new Set())
  const [search, setSearch] = useState('')
  const isBusy = actions.busy.has('pick')
  const wanted = search.trim().toLowerCase()
  const byKind = kinds
    .map(kind => ({
      label: kind ? kindLabels[kind] : '其他',
      ids: offered.filter(id => kindOf(id, list) === kind),
    }))
    .filter(({ ids }) => ids.length > 0)
  const rows = byKind.reduce((sum, { ids }) => sum + 1 + Math.ceil(ids.length / 2), 0)
  const groups = byKind
    .map(({ label, ids }) => ({
      label,
      ids: ids.filter(id => `${id}\n${label}`.toLowerCase().includes(wanted)),
    }))
    .filter(({ ids }) => ids.length > 0)
  const found = groups.flatMap(({ ids }) => ids)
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
      const answer = await addModels(settings, connection, ids, list.videoSeries)
      const { added, mended, refused } = answer
      if (refused.length > 0) {
        setChosen(new Set(refused.map(({ name }) => name)))
        throw new Error(refusalText(answer))
      }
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
      <p className="secondary">
        添加后即可在画布上使用；未能识别系列的视频模型，请先在「模型」中确认协议再启用。
      </p>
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
      {found.length === 0 && <p className="muted">没有匹配的模型</p>}
      <div className="picks" style={{ '--rows': rows } as React.CSSProperties}>
        {groups.map(({ label, ids }) => (
          <section key={label}>
            <h3 className="num">
              {label} · {ids.length}
            </h3>
            <ul>
              {ids.map(id => (
                <li key={id} title={id}>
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
          </section>
        ))}
      </div>
    </Dialog>
  )
}
