import { expect, test } from 'vitest'
import { type ImageEditTask, nothingSelected, taskModel } from '../edits/tasks'
import { overlap } from '../geometry/box'
import { pictureRoom } from '../geometry/cards'
import { contentBoxes, type Measures } from '../geometry/items'
import { insertTemplate } from '../library/template'
import { graphOf, node } from '../sample-graph'
import type { Dataflow } from '../types'
import { createEditResultNode, deliverEditResult } from './edit-results'
import { createExpandNode } from './expansions'
import { applyLayerStack } from './local-previews'
import { addNote } from './notes'
import { reserveResultNode } from './results'

const id = (digit: number) => `${String(digit).repeat(8)}-0000-4000-8000-000000000000`
const ids = { nodeId: id(8), linkId: id(9) }

/** An upright picture with the AI card beside it that it is wired to, both in their measured sizes. */
const photo = node(id(1), 'image-display', {
  assetId: id(5),
  assetIds: [id(5)],
  data: { sourceWidth: 600, sourceHeight: 900 },
})
const maker = node(id(2), 'ai-image-openai', { x: 380, y: 20, prompt: '山' })
const measures: Measures = {
  sizes: new Map([
    [photo.id, { width: 293, height: 468 }],
    [maker.id, { width: 240, height: 520 }],
  ]),
}
const crowded = graphOf([photo, maker], [[`${photo.id}.output`, `${maker.id}.image`]])

const edit: ImageEditTask = {
  requestId: id(6),
  canvasId: 'c',
  assetId: id(5),
  startedAt: 5,
  mode: 'layers',
  maskAssetId: '',
  description: '',
  model: taskModel({ id: 'm', label: 'M' }, '1K'),
  width: 600,
  height: 900,
  selection: nothingSelected,
  annotations: [],
  featherPercent: 5,
}
const layers = [1, 2, 3].map(digit => ({ assetId: id(digit), name: `${digit}` }))
const middle = { x: 300, y: 200 }

test.each<[string, (graph: Dataflow) => Dataflow | undefined]>([
  ['an expansion', graph => createExpandNode(graph, photo.id, ids, { measures })],
  ['an edit', graph => createEditResultNode(graph, photo.id, edit, ids, measures)],
  [
    'the layers of an edit',
    graph => {
      const waiting = createEditResultNode(graph, photo.id, edit, ids, measures)
      const { x, y } = waiting.nodes[2]
      const nodes = [...waiting.nodes, node('below', 'ai-chat', { x, y: y + 600 })]
      const results = layers.map(({ assetId }) => ({ assetId, width: 600, height: 900 }))
      const newIds = results.map((_, i) => ({ nodeId: `layer${i}`, linkId: `link${i}` }))
      const all = { ...waiting, nodes }
      return deliverEditResult(all, ids.nodeId, edit, results, newIds, 'group', 9, measures)
    },
  ],
  [
    'layers that are spread',
    graph => applyLayerStack(graph, photo.id, layers, ['a', 'b', 'c'], 'group', edit, measures),
  ],
  ['the sheet for a run', graph => reserveResultNode(graph, maker.id, ids, measures)],
  ['a note', graph => addNote(graph, 'note', middle, undefined, measures)],
  [
    'a template',
    graph => {
      const template = { nodes: [node('t', 'ai-chat')], links: [], notes: [], groups: [] }
      return insertTemplate(graph, template, middle, () => id(7), measures)?.graph
    },
  ],
])('%s lies clear of what is there', (_, add) => {
  const graph = add(crowded)
  if (!graph) throw new Error('nothing was added')
  const boxes = contentBoxes(graph, measures)
  expect(boxes.size).toBeGreaterThan(2)
  // The picture that will come may be the largest there is.
  const waiting = graph.nodes.length === 3 && graph.nodes[2].kind.startsWith('image-')
  if (waiting) boxes.set(ids.nodeId, { ...graph.nodes[2], ...pictureRoom })
  for (const [a, box] of boxes) {
    for (const [b, other] of boxes) expect(a !== b && overlap(box, other), `${a} ${b}`).toBe(false)
  }
})
