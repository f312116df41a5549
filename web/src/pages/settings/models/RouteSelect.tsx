import { ChevronDown, GripVertical } from 'lucide-react'
import { useLayoutEffect, useRef, useState } from 'react'
import type { ModelRoute, ServiceModel, SettingsView } from '../../../api/settings'
import { settingsAddress } from '../../../host/addresses'
import {
  connectionName,
  type DroppedRoute,
  maxRoutes,
  movedTo,
  refusalOf,
  routesOf,
  withoutRoute,
  withRoute,
  withRouteField,
} from '../../../store/settings/routes'
import { protocolsOf, serviceOf } from '../../../store/settings/sound'
import { Button } from '../../../ui/Button'
import { classes } from '../../../ui/classes'
import { ErrorLine, Field } from '../../../ui/Field'
import { Floating } from '../../../ui/Floating'
import { Icon } from '../../../ui/Icon'
import { isComposing } from '../../../ui/keys'
import { Link } from '../../../ui/Link'
import { Select } from '../../../ui/Select'
import { Checkbox } from '../../../ui/Switch'
import { useSortable } from '../../../ui/sortable'
import { TextField } from '../../../ui/TextField'

interface Props {
  model: ServiceModel
  view: SettingsView
  isOpen: boolean
  error: string
  isSaving: boolean
  onOpen: (open: boolean) => void
  /** `isOn` also switches the model on. */
  onChange: (routes: ModelRoute[], isOn?: boolean) => Promise<boolean>
}

const removed = 'API 已移除'
const idOf = ({ connectionId }: ModelRoute) => connectionId

/** The connections of a model in the order in which they are tried. */
export function RouteSelect(props: Props) {
  const { model, view, isOpen, onOpen } = props
  const button = useRef<HTMLButtonElement>(null)
  const panel = useRef<HTMLDivElement>(null)
  const names = routesOf(view, model.id).map(route => connectionName(view, idOf(route)) ?? removed)

  useLayoutEffect(() => {
    if (isOpen) panel.current?.focus()
  }, [isOpen])

  return (
    <>
      <button
        ref={button}
        type="button"
        className={classes('select', 'is-field', 'routes-trigger')}
        aria-label={`${model.label} 主备 API`}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        title={names.join(' → ') || undefined}
        onClick={() => onOpen(!isOpen)}
      >
        <span className={classes('clip', !names.length && 'muted')}>{names[0] ?? '选择 API'}</span>
        {names.length > 1 && <small className="num">+{names.length - 1} 备用</small>}
        <Icon of={ChevronDown} />
      </button>
      <Floating
        ref={panel}
        role="dialog"
        aria-label={`${model.label} 主备 API`}
        tabIndex={-1}
        className="routes-panel"
        open={isOpen}
        anchor={button}
        minWidth={428}
        maxHeight={390}
        onClose={() => onOpen(false)}
      >
        <Routes {...props} />
      </Floating>
    </>
  )
}

/** By model and connection, until the page is closed. */
const dropped = new Map<string, DroppedRoute>()

function Routes({ model, view, error, isSaving, onChange }: Props) {
  /** What was just asked for, until the server has answered. */
  const [pending, setPending] = useState<ModelRoute[] | null>(null)
  const routes = pending ?? routesOf(view, model.id)
  const rest = view.connections.filter(({ id }) => !routes.some(route => idOf(route) === id))

  const change = async (next: ModelRoute[], isOn?: boolean) => {
    if (isSaving || pending) return
    setPending(next)
    await onChange(next, isOn)
    setPending(null)
  }
  const drop = (place: number) => {
    const id = idOf(routes[place])
    const wasOn = model.enabled && routes.length === 1
    dropped.set(`${model.id} ${id}`, { route: routes[place], place, wasOn })
    change(withoutRoute(routes, id))
  }
  const add = (id: string) => {
    const known = dropped.get(`${model.id} ${id}`)
    change(withRoute(routes, id, known), known?.wasOn && routes.length === 0)
  }
  const move = (id: string, targetId: string) => change(movedTo(routes, idOf, id, targetId))
  const sortable = useSortable({ ids: routes.map(idOf), onMove: move })

  return (
    <>
      <ErrorLine>{error}</ErrorLine>
      {view.connections.length === 0 && (
        <p>
          <Link href={settingsAddress('providers')}>请先在「服务商」中添加连接</Link>
        </p>
      )}
      <ul>
        {routes.map((route, index) => {
          const id = idOf(route)
          const name = connectionName(view, id) ?? removed
          return (
            <li
              key={id}
              {...sortable.row(id)}
              onKeyDown={event => {
                const step = { ArrowUp: -1, ArrowDown: 1 }[event.key]
                if (!step || !event.altKey || event.defaultPrevented || isComposing(event)) return
                event.preventDefault()
                const target = routes[index + step]
                if (target) move(id, idOf(target))
              }}
            >
              <div className="route">
                <button type="button" aria-label={`移动 ${name}`} {...sortable.handle(id)}>
                  <Icon of={GripVertical} />
                </button>
                <Checkbox checked onChange={() => drop(index)}>
                  <span className="clip">{name}</span>
                </Checkbox>
                <small className="num">{index === 0 ? '主用' : `备 ${index}`}</small>
              </div>
              <RouteFields
                route={route}
                model={model}
                view={view}
                onChange={(field, value) => change(withRouteField(routes, id, field, value))}
              />
            </li>
          )
        })}
      </ul>
      {rest.map(connection => {
        const refusal = refusalOf(connection, model)
        return (
          <div key={connection.id} className="route is-free">
            <Checkbox
              checked={false}
              disabled={refusal !== '' || routes.length >= maxRoutes}
              onChange={() => add(connection.id)}
            >
              <span className="clip">{connection.name}</span>
            </Checkbox>
            <small>{refusal}</small>
          </div>
        )
      })}
    </>
  )
}

interface FieldsProps {
  route: ModelRoute
  model: ServiceModel
  view: SettingsView
  onChange: (field: 'upstreamModelId' | 'protocol', value: string) => void
}

function RouteFields({ route, model, view, onChange }: FieldsProps) {
  const stored = route.upstreamModelId ?? ''
  const [typed, setTyped] = useState(stored)
  const protocols = protocolsOf(view, model.kind, serviceOf(model))
  const usual = protocols.find(({ id }) => id === model.protocol)?.label ?? model.protocol
  const isChanged = typed.trim() !== stored
  const save = () => onChange('upstreamModelId', typed)
  return (
    <div className="route-fields">
      <div className="route-model">
        <Field label="调用型号">
          {control => (
            <TextField
              {...control}
              maxLength={200}
              placeholder={model.upstreamModelId}
              title="填中转站的完整型号；留空沿用模型默认型号"
              value={typed}
              onChange={event => setTyped(event.target.value)}
              onKeyDown={event => {
                if (event.key === 'Enter' && isChanged && !isComposing(event)) save()
              }}
            />
          )}
        </Field>
        {isChanged && <Button onClick={save}>保存</Button>}
      </div>
      <Field label="请求协议">
        {control => (
          <Select
            {...control}
            openOnHover={false}
            options={[
              { value: '', label: `模型默认（${usual}）` },
              ...protocols.map(({ id, label }) => ({ value: id, label })),
            ]}
            value={route.protocol ?? ''}
            onChange={protocol => onChange('protocol', protocol)}
          />
        )}
      </Field>
    </div>
  )
}
