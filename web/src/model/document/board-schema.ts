import * as v from 'valibot'
import { CanvasLimits } from '../limits'
import type { CanvasState } from '../types'
import {
  areUnique,
  coordinate,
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

/** The older item board: layers, links between them, and free objects. Its canvases can still be opened. */

const optional = v.optional
const distance = v.pipe(v.number(), v.finite(), v.minValue(0))
const colour = v.pipe(v.string(), v.regex(/^#[\da-f]{6}$/i))

const corner = { x: distance, y: distance }
const wholeBox = v.object({ x: whole(0), y: whole(0), width: whole(16), height: whole(16) })
const sideOfBox = v.pipe(v.number(), v.finite(), v.minValue(16))
const selectionBox = v.object({ ...corner, width: sideOfBox, height: sideOfBox })
const positiveBox = v.object({ ...corner, width: positive(Infinity), height: positive(Infinity) })

const maskPath = v.object({
  id,
  mode: v.picklist(['add', 'subtract']),
  shape: v.picklist(['brush', 'polygon']),
  size: number(1, 500),
  points: list(v.object(corner), 3000, 1),
})

const layer = {
  id,
  x: coordinate,
  y: coordinate,
  width: size,
  height: size,
  visible: v.boolean(),
  parentId: optional(id),
}

const item = v.object({
  ...layer,
  assetId: id,
  kind: v.picklist(['image', 'material', 'result']),
  sourceWidth: optional(imageSize),
  sourceHeight: optional(imageSize),
  outpaintOffsets: optional(
    v.object({
      left: whole(0, 4096),
      right: whole(0, 4096),
      top: whole(0, 4096),
      bottom: whole(0, 4096),
    }),
  ),
  rasterMaskAssetId: optional(id),
  editRegions: optional(
    list(
      v.object({
        id,
        label: title(120),
        instruction: text(1000),
        maskAssetId: optional(id),
        box: wholeBox,
      }),
      12,
    ),
  ),
  subjects: optional(
    list(
      v.object({
        id,
        label: text(120, 1),
        caption: optional(text(500)),
        box: positiveBox,
        maskAssetId: optional(id),
      }),
      32,
    ),
  ),
  selection: optional(selectionBox),
  baseSelection: optional(selectionBox),
  originSelection: optional(positiveBox),
  selectionBase: optional(v.picklist(['rect', 'empty'])),
  featherPx: optional(number(0, 64)),
  eraseExpansionPx: optional(whole(0, 64)),
  maskPaths: optional(list(maskPath, 100)),
  sourceId: optional(id),
  operation: optional(text(80)),
  prompt: optional(text(CanvasLimits.promptLength)),
  modelId: optional(text(120)),
  modelLabel: optional(text(200)),
  referenceImageAssetIds: optional(list(id, 3)),
  referenceAssets: optional(
    list(v.object({ assetId: id, x: coordinate, y: coordinate, width: size, height: size }), 10),
  ),
})

const end = v.object({ itemId: id, side: v.picklist(['left', 'right', 'top', 'bottom']) })

const connection = v.object({
  id,
  from: end,
  to: end,
  style: v.picklist(['bezier', 'beveled', 'rounded', 'step', 'straight']),
  arrow: optional(v.boolean()),
  color: optional(colour),
})

const share = number(0, 1)

const stroke = v.object({
  id,
  color: colour,
  width: number(1, 40),
  style: optional(v.picklist(['solid', 'dotted', 'arrow'])),
  arrow: optional(v.boolean()),
  points: list(v.object({ x: share, y: share }), 3000, 1),
})

const boardObject = v.object({
  ...layer,
  kind: v.picklist(['note', 'ai-text', 'drawing', 'group']),
  text: optional(text(20_000)),
  messages: optional(list(v.object(message), 500)),
  color: optional(colour),
  background: optional(v.union([colour, v.literal('transparent')])),
  fontSize: optional(number(8, 200)),
  autoSize: optional(v.boolean()),
  locked: optional(v.boolean()),
  strokes: optional(list(stroke, 200)),
})

export const boardFields = {
  items: list(item, 200),
  connections: optional(list(connection, 500)),
  objects: optional(list(boardObject, 200)),
}

/** A picture of the board. */
export type BoardItem = v.InferOutput<typeof item>
export type BoardObject = v.InferOutput<typeof boardObject>
export type BoardConnection = v.InferOutput<typeof connection>
type Area = { x: number; y: number; width?: number; height?: number }

const haveOwnIds = (things: { id: string }[]) => areUnique(things.map(thing => thing.id))

function isInside({ sourceWidth = 0, sourceHeight = 0 }: BoardItem, area: Area): boolean {
  return area.x + (area.width ?? 0) <= sourceWidth && area.y + (area.height ?? 0) <= sourceHeight
}

function itemFault(image: BoardItem): string | undefined {
  const { editRegions = [], subjects = [], maskPaths = [], selection, baseSelection } = image
  const inside = (area: Area) => isInside(image, area)
  if (!haveOwnIds(editRegions) || !editRegions.every(({ box }) => inside(box))) {
    return '修改对象重复或超出原图范围'
  }
  if (![selection, baseSelection].every(area => !area || inside(area))) return '选区超出原图范围'
  if (!maskPaths.every(path => path.points.every(inside))) return '蒙版路径超出原图范围'
  if (!haveOwnIds(subjects) || !subjects.every(({ box }) => inside(box))) {
    return '主体编号重复或主体范围超出原图'
  }
  return undefined
}

function hasSoundParents(parents: ReadonlyMap<string, string | undefined>): boolean {
  return [...parents.keys()].every(start => {
    const passed = new Set<string>()
    for (let at: string | undefined = start; at !== undefined; at = parents.get(at)) {
      if (passed.has(at) || !parents.has(at)) return false
      passed.add(at)
    }
    return true
  })
}

/** The rules of the board that reach beyond a single field. */
export function boardFault(state: CanvasState): string | undefined {
  const items = state.items as BoardItem[]
  const objects = (state.objects ?? []) as BoardObject[]
  const connections = (state.connections ?? []) as BoardConnection[]
  const nodeIds = (state.dataflow?.nodes ?? []).map(node => node.id)
  const itemIds = new Set(items.map(image => image.id))
  const known = new Set([...itemIds, ...objects.map(object => object.id), ...nodeIds])

  const isSound = ({ id: own, from, to }: BoardConnection) =>
    !known.has(own) &&
    itemIds.has(from.itemId) &&
    itemIds.has(to.itemId) &&
    from.itemId !== to.itemId
  if (!haveOwnIds(connections) || !connections.every(isSound)) {
    return '连线编号重复或连接图片不存在'
  }
  const layers = [...items, ...objects]
  if (!haveOwnIds(layers)) return '画布图层编号重复'
  if (state.selectedId !== null && !known.has(state.selectedId)) return '选中的图层不存在'
  if (!hasSoundParents(new Map(layers.map(layer => [layer.id, layer.parentId])))) {
    return '画布父级不存在或存在循环'
  }
  return items.map(itemFault).find(fault => fault !== undefined)
}
