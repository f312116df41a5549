import { expect, test } from 'vitest'
import { portValue } from '../../model/flow/values'
import { graphOf, node, nodeOf } from '../../model/sample-graph'
import type { Dataflow } from '../../model/types'
import type { Editor } from '../editor'
import { showMedium } from './cards'

test('another film on a card gives on no frame of the one before', () => {
  let graph = graphOf([
    node('film', 'video-display', { assetIds: ['a', 'b'], activeIndex: 1, frameAssetId: 'of b' }),
  ])
  const edit = (change: (graph: Dataflow) => Dataflow) => {
    graph = change(graph)
  }
  showMedium({ edit } as unknown as Editor, nodeOf(graph, 'film'), 0)
  expect(portValue(graph, 'film', 'output').assetIds).toEqual(['a'])
  expect(portValue(graph, 'film', 'frame').assetIds).toEqual([])
})
