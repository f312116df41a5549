import { useStore } from 'zustand'
import { useBusy, useEditor } from '../../canvas/editor'
import type { MediaKind, ModelCatalogView } from '../../model/models/catalog'
import { nodeSeries, switchNodeSeries } from '../../model/models/choices'
import { mediaOfKind, seriesOfKind } from '../../model/models/series'
import { imageSeriesLabels, isImageKind, videoSeriesLabels } from '../../model/nodes/kinds'
import type { DataflowNode } from '../../model/types'
import { type Option, Select } from '../../ui/Select'

interface Families {
  options: Option[]
  current?: Option
}

/** The families that have a kind of node of their own, for as long as the catalogue names none. */
function builtInFamilies(media: MediaKind): Option[] {
  const labels = media === 'image' ? imageSeriesLabels : videoSeriesLabels
  return Object.entries(labels).map(([series, label]) => ({
    value: seriesOfKind(`ai-${media}-${series}` as DataflowNode['kind']) ?? series,
    label,
  }))
}

/** The families with a model that is switched on, the featured ones first. */
export function familyOptions(media: MediaKind, { series }: ModelCatalogView): Option[] {
  const known = series.filter(({ kind }) => kind === media)
  if (known.length === 0) return builtInFamilies(media)
  return known
    .filter(({ available }) => available !== false)
    .sort((one, other) => Number(other.canvasFeatured) - Number(one.canvasFeatured))
    .map(({ id, label, taskTags }) => ({
      value: id,
      label,
      description: taskTags?.slice(0, 3).join(' · ') || undefined,
    }))
}

function familiesOf(node: DataflowNode, catalog: ModelCatalogView): Families {
  const media = mediaOfKind(node.kind)
  if (!media) return { options: [] }
  const options = familyOptions(media, catalog)
  const value = nodeSeries(node, catalog.models, catalog.modelDefaults[media]) ?? ''
  const present = options.find(option => option.value === value)
  if (present) return { options, current: present }
  const label =
    catalog.series.find(({ id }) => id === value)?.label ??
    builtInFamilies(media).find(option => option.value === value)?.label ??
    value
  return { options: [...options, { value, label: `当前 · ${label}` }], current: { value, label } }
}

export function useFamilies(node: DataflowNode): Families {
  return familiesOf(
    node,
    useStore(useEditor().catalog.state, state => state),
  )
}

interface Props {
  node: DataflowNode
  families: Families
  isEditable: boolean
}

/** The family of models that an image or video node works with. */
export function FamilyChoice({ node, families: { options, current }, isEditable }: Props) {
  const editor = useEditor()
  const isBusy = useBusy(node) !== 'no'
  const media = mediaOfKind(node.kind)

  const choose = (series: string) => {
    if (!media) return
    const { models, modelDefaults } = editor.catalog.state.getState()
    const links = () => editor.session.state.getState().graph.links.length
    const before = links()
    editor.edit(graph =>
      switchNodeSeries(graph, node.id, media, series, models, modelDefaults[media]),
    )
    const lost = before - links()
    if (lost > 0) editor.notify(`已断开 ${lost} 条不兼容的连线，可撤销`)
  }
  return (
    <Select
      className="family"
      look="plain"
      openOnHover={false}
      label={isImageKind(node.kind) ? '生图模型系列' : '视频模型系列'}
      options={options}
      value={current?.value}
      trigger={current?.label}
      minWidth={208}
      disabled={!isEditable || isBusy}
      onChange={choose}
    />
  )
}
