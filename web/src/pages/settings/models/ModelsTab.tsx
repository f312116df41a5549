import { type RefObject, useCallback, useDeferredValue, useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { messageOf } from '../../../api/request'
import { type ServiceModel, settingsPath } from '../../../api/settings'
import { routesChange, shownSeries } from '../../../store/settings/routes'
import type { Settings } from '../../../store/settings/settings'
import { Confirm } from '../../../ui/Confirm'
import { ErrorLine } from '../../../ui/Field'
import { Notice } from '../../../ui/Notice'
import { useActions } from '../../../ui/use-actions'
import { useDialog } from '../../../ui/use-dialog'
import { useStable } from '../use-stable'
import { BindSeries } from './BindSeries'
import { allModels, Filters, modelTest } from './Filters'
import { ModelForm, type UnfinishedModel } from './ModelForm'
import { ModelTable, type RowActions } from './ModelTable'
import './models.css'
import { PriceEditor } from './PriceEditor'
import { SeriesNav } from './SeriesNav'

interface Props {
  settings: Settings
  /** Gets what closes the open form; it answers false when there is none. */
  stepBack: RefObject<(() => boolean) | null>
  /** The form that was open when the tab was left. */
  unfinished: RefObject<UnfinishedModel | null>
}

/** The models of the program by series: which are on, and over which connections they are called. */
export function ModelsTab({ settings, stepBack, unfinished }: Props) {
  const view = useStore(settings.view)
  const [loadError, setLoadError] = useState('')
  const actions = useActions({ alone: false })
  const [seriesId, setSeriesId] = useState('openai')
  const [filter, setFilter] = useState(allModels)
  // The fields answer at once; the rows follow.
  const shownFilter = useDeferredValue(filter)
  const [isBinding, setBinding] = useState(false)
  const [form, setForm] = useState<{ model?: ServiceModel } | null>(unfinished.current)
  const closeForm = useCallback(() => {
    unfinished.current = null
    setForm(null)
  }, [unfinished])
  const [deleting, setDeleting] = useState<ServiceModel | null>(null)
  /** The model whose connections are open; it shows its errors itself. */
  const [routing, setRouting] = useState<string | null>(null)
  const prices = useDialog<{ modelId?: string }>()

  const load = () => settings.load('加载模型与服务配置失败')
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the tab opens
  useEffect(() => {
    const fail = (error: unknown) => setLoadError(messageOf(error, '加载模型与服务配置失败'))
    load().then(() => setLoadError(''), fail)
  }, [])

  useEffect(() => {
    stepBack.current = () => {
      closeForm()
      return form !== null
    }
    return () => {
      stepBack.current = null
    }
  }, [stepBack, closeForm, form])

  const save = ({ id }: ServiceModel, body: object, fallback?: string) =>
    actions.run(`model ${id}`, async () => {
      await settings.change('PATCH', settingsPath.model(id), body, fallback)
    })
  const on = useStable<RowActions>({
    open(id) {
      if (id === null) actions.clearError()
      setRouting(id)
    },
    toggle(model) {
      if (!model.enabled && !view?.routes[model.id]?.length) {
        return actions.fail(`请先为「${model.label}」绑定至少一个 API 连接后再启用`)
      }
      save(model, { enabled: !model.enabled }, '保存模型配置失败')
    },
    changeRoutes: (model, routes, isOn) =>
      save(model, { ...routesChange(model, routes), ...(isOn && { enabled: true }) }),
    price: model => prices.show({ modelId: model.id }),
    edit(model) {
      actions.clear()
      setForm({ model })
    },
    remove: setDeleting,
  })

  if (!view) {
    if (loadError) return <ErrorLine>{loadError}</ErrorLine>
    return <p className="page-note loading">正在加载模型与服务配置…</p>
  }

  const visible = shownSeries(view)
  const series = visible.find(({ id }) => id === seriesId) ?? visible[0] ?? view.series[0]
  const openSeries = (id: string) => {
    setSeriesId(id)
    setFilter(allModels)
    setBinding(false)
  }

  if (form) {
    return (
      <ModelForm
        model={form.model}
        unfinished={unfinished}
        series={series}
        view={view}
        settings={settings}
        actions={actions}
        onClose={() => {
          actions.clearError()
          closeForm()
        }}
        onSaved={id => {
          closeForm()
          openSeries(id)
        }}
      />
    )
  }

  const remove = ({ id, label }: ServiceModel) =>
    actions.run(`model ${id}`, async () => {
      await settings.change('DELETE', settingsPath.model(id), undefined, '删除模型失败')
      return `已删除自定义模型「${label}」`
    })

  const ofSeries = view.models.filter(model => model.series === series?.id)
  const shown = ofSeries.filter(modelTest(view, shownFilter))
  return (
    <div className="models">
      <SeriesNav view={view} series={visible} current={series?.id} onOpen={openSeries} />
      <section aria-label={series?.label}>
        <ErrorLine>{loadError}</ErrorLine>
        <Filters
          view={view}
          filter={filter}
          onFilter={setFilter}
          isBinding={isBinding}
          onBind={
            view.connections.length > 0 && ofSeries.length > 0
              ? () => setBinding(!isBinding)
              : undefined
          }
          onPrices={series?.kind === 'image' ? () => prices.show({}) : undefined}
          onAdd={() => {
            actions.clear()
            setForm({})
          }}
        />
        {isBinding && (
          <BindSeries
            key={series.id}
            view={view}
            series={series}
            count={ofSeries.length}
            settings={settings}
            actions={actions}
          />
        )}
        <ModelTable
          models={shown}
          total={ofSeries.length}
          isImageSeries={series?.kind === 'image'}
          hasCustom={ofSeries.some(({ builtin }) => !builtin)}
          emptyText={ofSeries.length ? '没有符合筛选条件的模型' : '此系列暂无模型'}
          connectionFilter={shownFilter.connection}
          view={view}
          actions={actions}
          routing={routing}
          on={on}
          onRefresh={() => actions.run('refresh', async () => void (await load()))}
        />
      </section>
      {!(routing && actions.error) && !prices.open && <Notice actions={actions} />}
      {prices.value && (
        <PriceEditor
          key={prices.key}
          open={prices.open}
          modelId={prices.value.modelId}
          seriesId={series.id}
          connection={filter.connection}
          view={view}
          settings={settings}
          actions={actions}
          onClose={() => {
            actions.clearError()
            prices.close()
          }}
        />
      )}
      {deleting && (
        <Confirm
          question={`确定删除自定义模型「${deleting.label}」吗？`}
          action="删除"
          onConfirm={() => remove(deleting)}
          onClose={() => setDeleting(null)}
        />
      )}
    </div>
  )
}
