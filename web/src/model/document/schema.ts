import * as v from 'valibot'
import { GraphIndex } from '../flow/graph-index'
import { checkLinkIn } from '../flow/links'
import { CanvasLimits } from '../limits'
import { audioEditFault } from '../media/audio-edit'
import { nodeKinds } from '../nodes/kinds'
import type { NodeDataKey } from '../nodes/node-data'
import { characterCount } from '../text'
import type { AudioEdit, CanvasState, Dataflow } from '../types'
import { boardFault, boardFields } from './board-schema'
import {
  areUnique,
  coordinate,
  finite,
  id,
  imageSize,
  list,
  message,
  number,
  positive,
  size,
  text,
  title,
  whole,
} from './schema-values'

const optional = v.optional

/** Keys that hold a serialised record; all others are short values. */
const recordKeys: ReadonlySet<string> = new Set<NodeDataKey>([
  'requestFrame',
  'expandTask',
  'imageEditJob',
  'markDraft',
  'eraseDraft',
  'localImageTask',
  'localImagePreview',
  'localImageSelection',
  'localImageMarks',
  'localEditResults',
])

const hasShortTexts = (data: Record<string, string | number | boolean | null>) =>
  Object.entries(data).every(
    ([key, value]) =>
      typeof value !== 'string' || recordKeys.has(key) || characterCount(value) <= 4000,
  )

const nodeData = v.pipe(
  v.record(v.string(), v.union([text(50_000), finite, v.boolean(), v.null()])),
  v.check(hasShortTexts, '节点数据不能超过 4000 个字符'),
)

const seconds = number(0, 86_400)

const audioEdit = v.pipe(
  v.object({
    version: v.literal(1),
    sourceDuration: number(0.01, 86_400),
    segments: list(
      v.object({
        sourceAssetId: id,
        inPoint: seconds,
        outPoint: positive(86_400),
        gain: number(0, 2),
        fadeIn: seconds,
        fadeOut: seconds,
        fadeInStart: optional(seconds),
        fadeOutEnd: optional(seconds),
      }),
      64,
      1,
    ),
  }),
  v.rawCheck(({ dataset, addIssue }) => {
    const fault = dataset.typed && audioEditFault(dataset.value as AudioEdit)
    if (fault) addIssue({ message: fault })
  }),
)

const layer = v.object({
  id: text(120, 1),
  assetId: id,
  // biome-ignore lint/suspicious/noControlCharactersInRegex: names of layers become file names
  name: v.pipe(title(120), v.regex(/^[^\\/:*?"<>|\x00-\x1f\x7f]*$/)),
  visible: v.boolean(),
  order: whole(0, 99),
  isBackground: v.boolean(),
})

const imageLayerStack = v.object({
  sourceAssetId: id,
  width: imageSize,
  height: imageSize,
  items: v.pipe(
    list(layer, 100, 1),
    v.check(items => areUnique(items.map(item => item.id)), '图层编号重复'),
    v.check(items => areUnique(items.map(item => item.assetId)), '图层素材重复'),
    v.check(items => areUnique(items.map(item => item.order)), '图层顺序重复'),
    v.check(items => {
      const backgrounds = items.filter(item => item.isBackground)
      return backgrounds.length === 1 && backgrounds[0].order === 0
    }, '图层堆栈需要一个位于底部的底图'),
  ),
})

const node = v.object({
  id,
  kind: v.picklist(nodeKinds),
  x: coordinate,
  y: coordinate,
  width: size,
  height: size,
  collapsed: v.boolean(),
  title: optional(text(CanvasLimits.titleLength)),
  modelId: optional(text(200)),
  providerModelId: optional(text(200)),
  prompt: optional(text(CanvasLimits.textLength)),
  assetId: optional(id),
  sourceNodeId: optional(id),
  sourceRevision: optional(whole(0)),
  assetIds: optional(list(id, CanvasLimits.nodeImages)),
  expandedAssetIds: optional(list(id, CanvasLimits.nodeImages)),
  referenceAssetIds: optional(list(id, 16)),
  activeIndex: optional(whole(0, CanvasLimits.nodeImages - 1)),
  frameAssetId: optional(id),
  cropAssetId: optional(id),
  transcript: optional(text(CanvasLimits.textLength)),
  outputRevision: optional(whole(0)),
  publishedSelectionId: optional(id),
  selections: optional(
    list(
      v.object({
        id,
        name: text(120),
        assetId: id,
        sourceAssetId: id,
        width: imageSize,
        height: imageSize,
      }),
      24,
    ),
  ),
  imageLayerStack: optional(imageLayerStack),
  imageWorkbenchPreview: optional(
    v.object({
      sourceAssetId: id,
      assetId: id,
      width: imageSize,
      height: imageSize,
      mode: v.literal('remove-bg'),
    }),
  ),
  imageVersions: optional(
    list(list(id, CanvasLimits.imageVersions, 2), CanvasLimits.imageVersions),
  ),
  imageCrops: optional(
    list(
      v.object({
        assetId: id,
        sourceAssetId: id,
        x: whole(0),
        y: whole(0),
        width: imageSize,
        height: imageSize,
      }),
      CanvasLimits.nodeImages,
    ),
  ),
  audioEdit: optional(audioEdit),
  thumbnailAssetId: optional(id),
  messages: optional(list(v.object(message), 500)),
  status: optional(v.picklist(['idle', 'queued', 'running', 'ready', 'error', 'stale'])),
  error: optional(text(CanvasLimits.errorLength)),
  data: optional(nodeData),
})

const port = v.object({ nodeId: id, portId: text(80, 1) })

const link = v.object({ id, from: port, to: port, pinnedImageAssetId: optional(id) })

const { noteFontSize, fontFamilyLength } = CanvasLimits

const note = v.object({
  id,
  x: coordinate,
  y: coordinate,
  width: number(80, 640),
  text: text(4000),
  // biome-ignore lint/suspicious/noControlCharactersInRegex: the name goes into a style
  fontFamily: optional(v.pipe(text(fontFamilyLength, 1), v.regex(/^[^\x00-\x1f\x7f]*$/))),
  fontSize: optional(whole(noteFontSize.min, noteFontSize.max)),
})

const group = v.object({
  id,
  title: optional(title(CanvasLimits.titleLength)),
  memberIds: list(id, 500, 2),
})

const flag = optional(v.boolean())
const reference = text(200, 1)

const assistantMessage = v.object({
  ...message,
  references: optional(
    v.object({
      selectedNodeIds: optional(list(reference, 300)),
      otherNodeIds: optional(list(reference, 300)),
      addedNodeIds: optional(list(reference, 300)),
      includeCanvasImages: flag,
      hasSelected: flag,
      review: flag,
      discussion: flag,
      chatModelId: optional(text(200)),
      imageModelId: optional(text(200)),
      videoModelId: optional(text(200)),
      generationKind: optional(v.picklist(['image', 'video'])),
      activeOnly: flag,
      newTopic: flag,
      assetIds: optional(list(id, 8)),
      markedEdit: optional(
        v.object({ nodeId: text(200), modelId: text(200), resolution: text(50) }),
      ),
    }),
  ),
  nodeIds: optional(list(reference, 32)),
  questions: optional(
    list(
      v.object({
        id: reference,
        prompt: text(300, 1),
        multiple: v.boolean(),
        options: list(v.object({ label: text(120, 1), recommended: flag }), 5, 2),
      }),
      3,
    ),
  ),
  selectedAnswers: optional(v.record(v.string(), list(text(120), 10))),
  plan: optional(
    v.object({
      title: text(120, 1),
      steps: list(
        v.object({
          id: reference,
          label: text(160, 1),
          status: v.picklist(['waiting', 'running', 'done', 'failed', 'stopped']),
          reason: optional(text(1000)),
        }),
        8,
        1,
      ),
    }),
  ),
})

const dataflow = v.object({
  wireStyle: optional(v.picklist(['bezier', 'rounded'])),
  imageModelLabels: optional(v.record(id, title(CanvasLimits.modelLabelLength))),
  assistant: optional(
    v.object({ messages: list(assistantMessage, 500), modelId: optional(text(200)) }),
  ),
  nodes: list(node, CanvasLimits.nodes),
  links: list(link, CanvasLimits.links),
  notes: optional(list(note, CanvasLimits.notes)),
  groups: optional(list(group, CanvasLimits.groups)),
})

const canvasState = v.object({
  ...boardFields,
  selectedId: v.nullable(id),
  view: v.object({
    x: finite,
    y: finite,
    scale: number(CanvasLimits.minScale, CanvasLimits.maxScale),
  }),
  background: optional(v.picklist(['plain', 'dots', 'grid'])),
  dataflow: optional(dataflow),
})

function graphFault({ nodes, links, notes = [], groups = [] }: Dataflow): string | undefined {
  const members = [...nodes, ...notes].map(item => item.id)
  if (!areUnique(members)) return '节点或标注编号重复'
  const groupIds = groups.map(item => item.id)
  if (!areUnique([...members, ...groupIds])) return '分组编号重复'
  const grouped = groups.flatMap(item => item.memberIds)
  const present = new Set(members)
  if (!areUnique(grouped) || !grouped.every(member => present.has(member))) {
    return '分组成员重复或不存在'
  }
  if (!areUnique([...members, ...groupIds, ...links.map(item => item.id)])) {
    return '数据连线编号重复'
  }
  const accepted = new GraphIndex(nodes, [])
  for (const item of links) {
    const answer = checkLinkIn(accepted, item)
    if (!answer.ok) return `数据连线无效：${answer.reason}`
    accepted.add(item)
  }
  return undefined
}

/** The message for the first rule that a canvas breaks; undefined when it may be stored. */
export function canvasFault(state: unknown): string | undefined {
  const parsed = v.safeParse(canvasState, state, { message: '画布数据无效', abortEarly: true })
  if (!parsed.success) return parsed.issues[0].message
  const canvas = state as CanvasState
  return (canvas.dataflow && graphFault(canvas.dataflow)) || boardFault(canvas)
}

/** The same for a graph on a canvas of its own. */
export function dataflowFault(graph: unknown): string | undefined {
  return canvasFault({
    items: [],
    selectedId: null,
    view: { x: 0, y: 0, scale: 1 },
    dataflow: graph,
  })
}
