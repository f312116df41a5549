import { describe, expect, test } from 'vitest'
import { graphKey } from '../assistant/graph-key'
import { dataflowFault } from '../document/schema'
import { closedLayout } from '../edits/expand-layout'
import {
  type EditMode,
  type ExpandTask,
  editTaskOf,
  type ImageEditTask,
  nothingSelected,
} from '../edits/tasks'
import { CanvasLimits } from '../limits'
import { busyState } from '../nodes/run-state'
import { graphOf, node, nodeOf } from '../sample-graph'
import type { Dataflow, Id } from '../types'
import {
  backfillEditModelLabels,
  beginExpansion,
  createEditResultNode,
  createExpandAgainNode,
  deliverEditResult,
  forgetEdit,
  setEditStatus,
} from './edit-results'
import { createExpandNode, isUntouchedExpansion } from './expansions'

const id = (number: number): Id => `${String(number).padStart(8, '0')}-0000-4000-8000-000000000000`
const [source, result, picture, request, group] = [1, 2, 3, 4, 5].map(id)
const ids = { nodeId: result, linkId: id(6) }
const model = {
  id: 'gpt-image-2',
  label: 'GPT Image 2',
  providerId: 'p',
  providerProtocol: 'openai-v1-images-generations',
  upstreamModelId: '',
  defaultResolution: '1K',
  description: '',
  resolutions: ['1K'],
}
const shared = {
  requestId: request,
  canvasId: id(7),
  assetId: picture,
  description: '',
  startedAt: 1000,
  model,
}
const edit = (mode: EditMode, fields: Partial<ImageEditTask> = {}): ImageEditTask => ({
  ...shared,
  mode,
  maskAssetId: '',
  width: 800,
  height: 600,
  selection: nothingSelected,
  annotations: [],
  featherPercent: 5,
  ...fields,
})
const expansion: ExpandTask = {
  ...shared,
  mode: 'expand',
  targetWidth: 1600,
  targetHeight: 600,
  layout: { ...closedLayout, margins: { left: 0, right: 800, top: 0, bottom: 0 } },
}

const photo = node(source, 'image-display', {
  assetId: picture,
  assetIds: [picture],
  x: 100,
  y: 50,
})
const photoGraph = graphOf([photo])
const made = (...assets: number[]) => assets.map(n => ({ assetId: id(n), width: 800, height: 600 }))
const newIds = (count: number) =>
  Array.from({ length: count }, (_, i) => ({ nodeId: id(100 + i), linkId: id(200 + i) }))
const deliver = (graph: Dataflow, task: ImageEditTask, ...assets: number[]) =>
  deliverEditResult(graph, result, task, made(...assets), newIds(assets.length), group, 3500)

test('an edit that arrives leaves plans for other cards as they are', () => {
  const before = graphOf([photo, node(id(20), 'text-display')])
  const planned = new Set([id(20)])
  for (const mode of ['erase', 'remove-bg', 'annotate', 'layers'] as const) {
    const task = edit(mode)
    const after = deliver(createEditResultNode(before, source, task, ids), task, 9, 10, 11)
    expect(graphKey(after, planned), mode).toBe(graphKey(before, planned))
  }
  const open = createExpandNode(before, source, ids, { task: expansion })
  const begun = beginExpansion(open, result, expansion)
  const after = deliverEditResult(begun, result, expansion, made(9), newIds(1), group, 3500)
  expect(graphKey(after, planned)).toBe(graphKey(open, planned))
})

test('a result waits beside its source and holds the order', () => {
  const task = edit('erase', { maskAssetId: id(8) })
  const graph = createEditResultNode(photoGraph, source, task, ids)
  const waiting = nodeOf(graph, result)
  expect(waiting).toMatchObject({ title: '擦除结果', status: 'running', x: 740, y: 50 })
  expect(editTaskOf(waiting)).toEqual(task)
  expect(dataflowFault(graph)).toBeUndefined()
  expect(() => createEditResultNode(graphOf([]), source, task, ids)).toThrow('原图已移除')
  const full = graphOf(
    Array.from({ length: CanvasLimits.nodes }, (_, i) => node(`${i}`, 'ai-chat')),
  )
  expect(() => createEditResultNode(full, '0', task, ids)).toThrow('画布已满')
  const endless = edit('annotate', { description: '长'.repeat(6401) })
  expect(() => createEditResultNode(photoGraph, source, endless, ids)).toThrow('编辑内容无效')
})

test('one picture takes the place of the waiting card, and a second answer changes nothing', () => {
  const task = edit('remove-bg')
  const waiting = createEditResultNode(photoGraph, source, task, ids)
  const done = deliver(waiting, task, 20, 21)
  expect(nodeOf(done, result)).toMatchObject({
    assetIds: [id(20)],
    imageVersions: [[picture, id(20)]],
    status: 'ready',
    data: { generationElapsedMs: 2500, sourceWidth: 800 },
  })
  expect(done.nodes).toHaveLength(2)
  expect(done.imageModelLabels).toEqual({ [id(20)]: 'GPT Image 2' })
  expect(deliver(done, task, 22)).toBe(done)
  expect(dataflowFault(done)).toBeUndefined()
  const unnamed = { ...done, imageModelLabels: {} }
  expect(backfillEditModelLabels(unnamed).imageModelLabels).toEqual(done.imageModelLabels)
})

test('layers get a card each in one group, and the source knows them', () => {
  const task = edit('layers', { layerMaxImages: 17 })
  const waiting = createEditResultNode(photoGraph, source, task, ids)
  expect(() => deliver(waiting, task, 20)).toThrow('没有收到独立图层')
  const done = deliver(waiting, task, 20, 21, 22)
  expect(dataflowFault(done)).toBeUndefined()
  const members = done.groups?.[0].memberIds ?? []
  expect(members.map(member => nodeOf(done, member).title)).toEqual(['底图', '图层 1', '图层 2'])
  expect(members.filter(member => nodeOf(done, member).data?.imageEditJob)).toEqual([result])
  expect(nodeOf(done, source)).toMatchObject({
    data: { layerGroupId: group },
    imageLayerStack: { items: [{ name: '底图', isBackground: true }, { order: 1 }, { order: 2 }] },
  })
  const withoutSource = { ...waiting, nodes: waiting.nodes.slice(1), links: [] }
  expect(dataflowFault(deliver(withoutSource, task, 20, 21))).toBeUndefined()
})

test('a card says how the waiting ended only as long as it waits for that order', () => {
  const task = edit('erase')
  const waiting = createEditResultNode(photoGraph, source, task, ids)
  const failed = setEditStatus(waiting, result, task, 'error', 5000, { error: '没有' })
  expect(nodeOf(failed, result)).toMatchObject({ status: 'error', error: '没有' })
  const other = edit('erase', { requestId: id(9) })
  expect(setEditStatus(failed, result, other, 'running', 0)).toBe(failed)
  expect(deliver(failed, task, 20).nodes[1].status).toBe('ready')
  expect(busyState(nodeOf(failed, result), false)).toBe('ordered')

  const over = setEditStatus(failed, result, task, 'error', 5000, { error: '没有', isOver: true })
  expect(busyState(nodeOf(over, result), false), 'nobody works for it').toBe('no')
  expect(editTaskOf(nodeOf(over, result)), 'for ordering the same anew').toEqual(task)
})

describe('enlarging', () => {
  const at = { nodeId: result, linkId: id(6) }
  const made = { assetId: id(20), width: 1600, height: 600 }

  test('the node waits with its source pinned, takes the result, and can be ordered again', () => {
    const added = createExpandNode(photoGraph, source, at)
    const waiting = beginExpansion(added, result, expansion)
    expect(waiting.links[0].pinnedImageAssetId).toBe(picture)
    expect(editTaskOf(nodeOf(waiting, result))).toEqual(expansion)
    expect(isUntouchedExpansion(nodeOf(forgetEdit(waiting, result), result))).toBe(true)
    const done = deliverEditResult(waiting, result, expansion, [made], newIds(1), group, 3500)
    expect(nodeOf(done, result)).toMatchObject({
      kind: 'image-expand',
      assetId: id(20),
      data: { expandedFromAssetId: picture, sourceWidth: 1600 },
    })
    expect(dataflowFault(done)).toBeUndefined()
    expect(forgetEdit(done, result), 'a result stays').toEqual(done)
    const unwired = { ...waiting, links: [] }

    const again = createExpandAgainNode(
      done,
      result,
      { ...expansion, requestId: id(9) },
      {
        nodeId: id(30),
        linkId: id(31),
      },
    )
    expect(nodeOf(again, id(30))).toMatchObject({ status: 'running', kind: 'image-expand' })
    expect(dataflowFault(again)).toBeUndefined()
    expect(() => createExpandAgainNode(unwired, result, expansion, at)).toThrow('扩图原图已断开')
  })

  test('a card without a picture has nothing to enlarge', () => {
    const empty = graphOf([node(source, 'image-display')])
    expect(createExpandNode(empty, source, at)).toBe(empty)
  })
})
