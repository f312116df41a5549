import * as v from 'valibot'
import { coordinate, list, number, id as storedId, text, whole } from '../document/schema-values'
import { CanvasLimits } from '../limits'
import { isDisplayKind, isImageKind, isRemovedKind, isVideoKind, nodeKinds } from '../nodes/kinds'
import type { NodeKind } from '../types'

/**
 * What a model answers when it may change the canvas. The server sends only replies of this shape; the page checks
 * them again, because what it carries out must not hang on the program that it talks to. `tests/assistant/plan_shapes.json` holds
 * both to it.
 */

/** Nodes that the assistant may make; others come from an editor of their own. */
export const isCreatable = (kind: NodeKind): boolean =>
  isImageKind(kind) || isVideoKind(kind) || kind === 'ai-tts' || isDisplayKind(kind)

/** Nodes that it may change. */
const workflowKinds: NodeKind[] = nodeKinds.filter(
  kind => kind !== 'image-prompt-extract' && !isRemovedKind(kind),
)

const trimmed = (max: number) => v.pipe(v.string(), v.trim(), text(max, 1))

/** New things have names that the model makes up, present ones are called by their id. */
const name = text(200, 1)
const assetIndex = v.optional(whole(0, 99), 0)

const question = v.strictObject({
  id: name,
  prompt: trimmed(300),
  multiple: v.optional(v.boolean(), false),
  options: list(
    v.strictObject({ label: trimmed(120), recommended: v.optional(v.boolean()) }),
    5,
    2,
  ),
})

const place = number(0, 0.999999)
const side = v.pipe(v.number(), v.gtValue(0), v.maxValue(1))

const crop = v.strictObject({
  id: name,
  sourceNodeId: storedId,
  assetIndex,
  /** In fractions of the picture's sides. */
  rect: v.pipe(
    v.strictObject({ x: place, y: place, width: side, height: side }),
    v.check(({ x, y, width, height }) => x + width <= 1 && y + height <= 1),
  ),
})

const node = v.strictObject({
  id: name,
  kind: v.picklist(workflowKinds),
  title: v.optional(text(120)),
  prompt: v.optional(text(CanvasLimits.textLength)),
  modelId: v.optional(name),
  aspectRatio: v.optional(v.picklist(['auto', '1:1', '16:9', '9:16', '4:3', '3:4', '3:2', '2:3'])),
  resolution: v.optional(text(50)),
  quantity: v.optional(whole(1, 4)),
  position: v.optional(v.strictObject({ x: coordinate, y: coordinate })),
  collapsed: v.optional(v.boolean()),
})

const end = v.strictObject({ nodeId: name, portId: name })

const removal = v.strictObject({ action: v.literal('delete'), id: storedId })

const note = v.variant('action', [
  v.strictObject({
    action: v.literal('upsert'),
    id: name,
    text: text(4000),
    x: coordinate,
    y: coordinate,
    width: number(80, 640),
  }),
  removal,
])

const group = v.variant('action', [
  v.strictObject({
    action: v.literal('upsert'),
    id: name,
    memberIds: list(name, 500, 2),
    title: v.optional(trimmed(120)),
  }),
  removal,
])

const several = <T extends v.GenericSchema>(item: T, max: number) =>
  v.optional(list(item, max), () => [])

const shape = v.strictObject({
  reply: trimmed(CanvasLimits.textLength),
  /** Something that no card can have was replaced, so the user is asked before anything is done. */
  adjusted: v.optional(v.boolean()),
  /** Cards whose pictures the model has to see before it can answer. */
  look: several(name, 100),
  questions: several(question, 3),
  plan: v.optional(
    v.strictObject({
      title: text(120, 1),
      steps: list(v.strictObject({ id: name, label: text(160, 1) }), 8, 1),
    }),
  ),
  crops: several(crop, 4),
  nodes: several(node, 8),
  links: several(v.strictObject({ from: end, to: end }), 16),
  run: several(name, 4),
  comparisons: several(
    v.strictObject({
      sourceNodeId: name,
      resultNodeId: name,
      sourceAssetIndex: assetIndex,
      resultAssetIndex: assetIndex,
    }),
    1,
  ),
  deleteNodes: several(storedId, 20),
  deleteLinks: several(storedId, 40),
  notes: several(note, 40),
  groups: several(group, 40),
  wireStyle: v.optional(v.picklist(['bezier', 'rounded'])),
})

export type WorkflowReply = v.InferOutput<typeof shape>
export type WorkflowNode = WorkflowReply['nodes'][number]
export type WorkflowLink = WorkflowReply['links'][number]
export type WorkflowCrop = WorkflowReply['crops'][number]
export type WorkflowComparison = WorkflowReply['comparisons'][number]

const operations = [
  'crops',
  'nodes',
  'links',
  'run',
  'comparisons',
  'deleteNodes',
  'deleteLinks',
  'notes',
  'groups',
] as const satisfies (keyof WorkflowReply)[]

const reply = v.pipe(
  shape,
  v.check(
    value => value.questions.length === 0 || operations.every(key => value[key].length === 0),
    '反问期间不得执行画布操作',
  ),
)

const thoughts = /^\s*<think[\s\S]*?<\/think[^>]*>/i
const fenced = /^```(?:json)?([\s\S]*)```$/i

/** What the program says, too, of a text that holds no plan. */
export const invalidReply = 'AI 返回的工作流无效，请重新发送'

/** The checked reply with all its lists, also those that the model left out. Throws for everything else. */
export function parseWorkflowReply(answer: string): WorkflowReply {
  const bare = answer.replace(thoughts, '').trim()
  try {
    return v.parse(reply, JSON.parse(fenced.exec(bare)?.[1] ?? bare), { abortEarly: true })
  } catch (cause) {
    throw new Error(invalidReply, { cause })
  }
}

/** Whether a reply only talks. */
export const isTalk = (answer: WorkflowReply): boolean =>
  !answer.wireStyle && operations.every(key => answer[key].length === 0)

/** What a reply wants to do, as the model has written it. */
export function planText(answer: WorkflowReply): string {
  const filled = operations.filter(key => answer[key].length > 0)
  return JSON.stringify(Object.fromEntries(filled.map(key => [key, answer[key]])))
}

/** Takes away what the user has on the canvas. */
export const isDestructive = ({ deleteNodes, deleteLinks, notes, groups }: WorkflowReply) =>
  deleteNodes.length + deleteLinks.length > 0 ||
  [...notes, ...groups].some(({ action }) => action === 'delete')
