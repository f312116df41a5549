import { expect, test } from 'vitest'
import { dataflowFault } from '../document/schema'
import { localPreviewOf, localSelectionOf, shownSelection } from '../edits/local-image'
import { portValue } from '../flow/values'
import { graphOf, node, nodeOf } from '../sample-graph'
import type { Id } from '../types'
import {
  adoptLocalPreviewNode,
  applyLayerStack,
  beginLocalPreview,
  setLocalPreview,
} from './local-previews'

const id = (number: number): Id => `${String(number).padStart(8, '0')}-0000-4000-8000-000000000000`
const [source, preview, picture, result] = [1, 2, 3, 4].map(id)
const ids = { nodeId: preview, linkId: id(5) }
const size = { width: 800, height: 600 }
const photo = node(source, 'image-display', { assetId: picture, assetIds: [picture] })
const begun = { ...size, assetId: picture, requestId: id(6), startedAt: 1000 }

test('a result is only shown until it is adopted', () => {
  const waiting = beginLocalPreview(graphOf([photo]), source, begun, ids)
  const again = beginLocalPreview(waiting, source, begun, { nodeId: id(7), linkId: id(8) })
  expect(again.nodes, 'the card that waits is taken again').toHaveLength(2)
  const made = { ...size, assetId: result }
  const shown = setLocalPreview(again, source, picture, made, 1500)
  expect(portValue(shown, preview, 'output').assetIds).toEqual([])
  expect(setLocalPreview(shown, source, id(9), made, 0)).toBe(shown)

  const adopted = adoptLocalPreviewNode(shown, source, picture, result, size, ids)
  expect(portValue(adopted, preview, 'output').assetIds).toEqual([result])
  expect(nodeOf(adopted, preview)).toMatchObject({
    imageVersions: [[picture, result]],
    data: { generationElapsedMs: 500 },
  })
  expect(dataflowFault(adopted)).toBeUndefined()
  const square = { assetId: result, width: 500, height: 500, fault: '画幅不一致' }
  const other = setLocalPreview(again, source, picture, square, 1500)
  expect(nodeOf(other, preview)).toMatchObject({ status: 'ready', error: '画幅不一致' })
  expect(
    nodeOf(adoptLocalPreviewNode(other, source, picture, result, size, ids), preview).data,
  ).toMatchObject({ sourceWidth: 500, sourceHeight: 500 })
  const straight = adoptLocalPreviewNode(graphOf([photo]), source, picture, result, size, ids)
  expect(nodeOf(straight, preview)).toMatchObject({ title: '局部编辑', assetId: result })
})

test('layers are put on cards of their own', () => {
  const layers = [id(10), id(11)].map((assetId, i) => ({ assetId, name: `图层 ${i}` }))
  const place = (nodeIds: Id[], given = layers) =>
    applyLayerStack(graphOf([photo]), source, given, nodeIds, id(20), size)
  const placed = place([id(12), id(13)])
  expect(placed.groups).toEqual([{ id: id(20), title: '拆层结果', memberIds: [id(12), id(13)] }])
  expect(dataflowFault(placed)).toBeUndefined()
  expect(place([id(12)], layers.slice(0, 1)).groups).toBeUndefined()
  expect(() => place([id(12), source])).toThrow('图层编号重复')
  expect(() => place([id(12), id(13)], [layers[0], layers[0]])).toThrow('图层数据无效')
})

test('what was selected on a picture is found for that picture only', () => {
  const rect = { x: 1, y: 2, width: 3, height: 4 }
  const selection = { tool: 'rectangle', rect, strokes: [] }
  const mark = (index: number, x: number) => ({ id: `${index}`, index, x, y: 0, note: '' })
  const record = {
    ...{ ...size, sourceAssetId: picture, featherPercent: 5, selection },
    annotations: [mark(1, 799), mark(2, 800)],
  }
  const localImageSelection = JSON.stringify(record)
  const selected = { ...photo, data: { localImageSelection } }
  expect(localSelectionOf(selected, picture)?.annotations).toHaveLength(1)
  expect(localSelectionOf(selected, result)).toBeUndefined()
  const localImagePreview = JSON.stringify({ ...record, assetId: result, maskAssetId: '' })
  const damaged = { ...photo, data: { localImagePreview, localImageSelection: '{' } }
  expect(localPreviewOf(damaged, picture)).toBeUndefined()
  expect(shownSelection(damaged, picture)).toBeUndefined()

  const region = {
    ...{ localEditSourceAssetId: picture, localEditSourceWidth: 800, localEditSourceHeight: 600 },
    ...{ localEditCropX: 1, localEditCropY: 2, localEditCropWidth: 3, localEditCropHeight: 4 },
  }
  expect(shownSelection({ ...photo, data: region }, picture)?.selection.rect).toEqual(rect)
})
