import { expect, test } from 'vitest'
import { type EditMode, nothingSelected, taskModel } from '../../model/edits/tasks'
import { newId } from '../../model/new-id'
import { node } from '../../model/sample-graph'
import { repeatLabel } from './repeat-label'

const model = { id: 'm', resolutions: ['1K', '2K'], imagePricesYuan: { '2K': 0.2 } }

test.each<[string, EditMode, string]>([
  ['重新生成 · 预计 ¥0.20', 'erase', '2K'],
  ['重新生成 · 预计 ¥0.20 / 层', 'layers', '2K'],
  ['重新生成', 'erase', '1K'],
])('the button says “%s” for %s in %s', (label, mode, size) => {
  const task = {
    ...{ requestId: newId(), canvasId: 'c', assetId: 'a', mode, startedAt: 1, maskAssetId: '' },
    ...{ description: '', model: taskModel(model, size), width: 9, height: 9, annotations: [] },
    ...{ selection: nothingSelected, featherPercent: 0 },
  }
  const data = { imageEditJob: JSON.stringify(task), editOriginalId: 'a', editModeName: mode }
  expect(repeatLabel(node('n', 'image-display', { data }), [model])).toBe(label)
})
