import { readFileSync } from 'node:fs'
import { describe, expect, test } from 'vitest'
import { newAudioEdit } from '../media/audio-edit'
import { isRemovedKind, nodeKinds, portsOf } from '../nodes/kinds'
import { localEditData, needsStitch, readLocalEdit } from '../nodes/local-edit'
import { graphOf, link, node, nodeOf } from '../sample-graph'
import type { Dataflow } from '../types'
import { imageRunInputs, runPrompt } from './run-inputs'
import { inputValues, portValue, shownAssets } from './values'

const images = (ids: string, fields: object = {}) => ({ assetIds: ids.split(''), ...fields })

/** A region of image `a` on a card, worked on through the crop `k`. */
const region = localEditData({
  sourceAssetId: 'a',
  sourceWidth: 100,
  sourceHeight: 80,
  crop: { x: 10, y: 10, width: 50, height: 40 },
})

test.each(nodeKinds.filter(kind => !isRemovedKind(kind)))(
  'each output of a %s gives what its port declares',
  kind => {
    for (const mimeType of ['image/png', 'video/mp4', 'audio/wav', 'text/plain']) {
      const card = node('card', kind, { assetId: 'a', data: { mimeType } })
      const outputs = portsOf(card).filter(({ direction }) => direction === 'output')
      const given = outputs.map(({ id }) => portValue(graphOf([card]), 'card', id).type)
      expect(given).toEqual(outputs.map(({ type }) => type))
    }
  },
)

describe('what a port gives', () => {
  test.each([
    ['the active image, kept inside the list', images('abc', { activeIndex: 7 }), 'output', 'c'],
    ['all images', images('abc'), 'outputs', 'abc'],
    [
      'nothing before a preview is adopted',
      images('a', { data: { localImagePendingAdoption: true } }),
      'output',
      '',
    ],
    [
      'what arrives, when it follows',
      images('a', { data: { followInput: true } }),
      'outputs',
      'xy',
    ],
    ['what arrives, when it is empty', {}, 'output', 'x'],
    [
      'nothing, when it is empty and stopped following',
      { data: { followInput: false } },
      'output',
      '',
    ],
  ])('an image card: %s', (_, fields, port, expected) => {
    const graph = graphOf(
      [node('in', 'image-display', images('xy')), node('card', 'image-display', fields)],
      [['in.outputs', 'card.images']],
    )
    expect(portValue(graph, 'card', port).assetIds.join('')).toBe(expected)
  })

  test.each([
    ['video-display', 'video'],
    ['audio-display', 'audio'],
  ] as const)(
    'a %s gives the one that lies on top, also to a card that follows it',
    (kind, port) => {
      const edit = newAudioEdit('a', 3)
      const graphWith = (activeIndex: number) =>
        graphOf(
          [node('card', kind, images('ab', { activeIndex, audioEdit: edit })), node('next', kind)],
          [['card.output', `next.${port}`]],
        )
      for (const id of ['card', 'next']) {
        const [first, second] = [0, 1].map(at => portValue(graphWith(at), id, 'output'))
        expect([first.assetIds, second.assetIds]).toEqual([['a'], ['b']])
        const isSound = port === 'audio'
        expect([first.audioEdit, second.audioEdit]).toEqual([isSound ? edit : undefined, undefined])
      }
      const graph = graphWith(1)
      expect(shownAssets(graph, graph.nodes[0])).toEqual(['a', 'b'])
    },
  )

  test('a card that follows but has no wire shows its own image', () => {
    const graph = graphOf([
      node('card', 'image-display', images('a', { data: { followInput: true } })),
    ])
    expect(portValue(graph, 'card', 'output').assetIds).toEqual(['a'])
  })

  test('masks count for the image they were made from', () => {
    const selections = ['a', 'b'].map(id => ({
      id: `s${id}`,
      name: '',
      assetId: `m${id}`,
      sourceAssetId: id,
      width: 1,
      height: 1,
    }))
    const mask = (source: string) => {
      const graph = graphOf(
        [
          node('card', 'image-display', images(source)),
          node('mask', 'mask-editor', { selections, publishedSelectionId: 'sa' }),
        ],
        [['card.output', 'mask.source']],
      )
      return ['source-output', 'mask', 'selections'].map(port =>
        portValue(graph, 'mask', port).assetIds.join(),
      )
    }
    expect(mask('a')).toEqual(['a', 'ma', 'ma'])
    expect(mask('b')).toEqual(['b', '', 'mb'])
  })

  test('an expanded image is gone once its source has changed', () => {
    const expanded = (source: string) =>
      portValue(
        graphOf(
          [
            node('card', 'image-display', images(source)),
            node('wide', 'image-expand', { assetId: 'w', data: { expandedFromAssetId: 'a' } }),
          ],
          [['card.output', 'wide.source']],
        ),
        'wide',
        'output',
      ).assetIds
    expect(expanded('a')).toEqual(['w'])
    expect(expanded('b')).toEqual([])
  })

  test('a loop ends, and two ways to one node both count', () => {
    const loop = graphOf(
      [node('a', 'text-display'), node('b', 'text-display')],
      [
        ['a.output', 'b.text'],
        ['b.output', 'a.text'],
      ],
    )
    expect(portValue(loop, 'a', 'output').text).toBe('')

    const nodes = [node('n0', 'text-display', { prompt: 'x' })]
    const links = []
    for (let i = 1; i <= 4; i++) {
      nodes.push(
        node(`l${i}`, 'text-display'),
        node(`r${i}`, 'text-display'),
        node(`n${i}`, 'text-display'),
      )
      for (const side of ['l', 'r']) {
        links.push(
          link(`n${i - 1}.output`, `${side}${i}.text`),
          link(`${side}${i}.output`, `n${i}.text`),
        )
      }
    }
    expect(portValue(graphOf(nodes, links), 'n4', 'output').text).toBe(
      Array(16).fill('x').join('\n'),
    )
  })

  test('a pinned link brings its image and the edit that belongs to it', () => {
    const card = node('card', 'image-display', images('ba', { cropAssetId: 'k', data: region }))
    const graph = graphOf(
      [card, node('ai', 'ai-image-openai')],
      [link('card.output', 'ai.source', { pinnedImageAssetId: 'a' })],
    )
    const [value] = inputValues(graph, 'ai', 'source')
    expect(value.assetIds).toEqual(['a'])
    expect(value.localEdit).toMatchObject({ cropAssetId: 'k', featherPercent: 5 })
  })
})

describe('the server reads aloud what the cards show', () => {
  // Its own tests read the same file.
  const path = new URL('../../../../tests/nodes/spoken_texts.json', import.meta.url)
  const shared = JSON.parse(readFileSync(path, 'utf8'))
  const graph: Dataflow = shared.dataflow

  test.each(Object.entries(shared.ports))('%s', (port, expected) => {
    const [nodeId, portId] = port.split('.')
    expect(portValue(graph, nodeId, portId).text).toBe(expected)
  })

  test.each(Object.entries(shared.speech))('a speech node: %s', (nodeId, expected) => {
    expect(runPrompt(graph, nodeOf(graph, nodeId))).toBe(expected)
  })
})

describe('inputs of an image run', () => {
  const run = (fields: object, links: [string, string][] = [], card: object = images('a')) =>
    imageRunInputs(
      graphOf(
        [
          node('card', 'image-display', card),
          node('mask', 'mask-editor', {
            publishedSelectionId: 's',
            selections: [
              { id: 's', name: '', assetId: 'm', sourceAssetId: 'a', width: 1, height: 1 },
            ],
          }),
          node('text', 'text-display', { prompt: '接入' }),
          node('ai', 'ai-image-openai', fields),
        ],
        links,
      ),
      'ai',
    )
  const reference: [string, string] = ['card.outputs', 'ai.reference']

  test('a wired text stands in for the prompt', () => {
    expect(run({ prompt: ' 自己 ' }).prompt).toBe('自己')
    expect(run({ prompt: '自己' }, [['text.output', 'ai.prompt']]).prompt).toBe('接入')
  })

  test.each([
    ['local', 'bz'],
    ['linked', 'a'],
    ['append', 'abz'],
  ])('two sources of images, %s', (imageMode, expected) => {
    const own = { referenceAssetIds: ['b', 'z'] }
    expect(run({ ...own, data: { imageMode } }, [reference]).images.join('')).toBe(expected)
    expect(() => run(own, [reference])).toThrow('连线和节点里都有图像')
  })

  test('an image with a local edit goes out as its crop', () => {
    const card = images('a', { cropAssetId: 'k', data: region })
    const answer = run({}, [['card.output', 'ai.source'], reference], card)
    expect(answer).toMatchObject({ source: 'k', images: ['k'], localEdit: { sourceAssetId: 'a' } })
  })

  test('a mask needs the image it was made from', () => {
    const masked: [string, string][] = [
      ['card.output', 'ai.source'],
      ['card.output', 'mask.source'],
      ['mask.mask', 'ai.mask'],
    ]
    expect(run({}, masked)).toMatchObject({ source: 'a', mask: 'm' })
    expect(() => run({}, masked, images('b'))).toThrow('蒙版还没有画好')
    expect(() => run({}, masked.slice(1))).toThrow('把原图接到“原图”端口')
  })
})

test('a local edit reads only what is valid', () => {
  const read = (data: object) =>
    readLocalEdit(node('n', 'image-local-edit', { data: { ...region, ...data } }))
  expect(read({}).crop).toEqual({ x: 10, y: 10, width: 50, height: 40 })
  expect(read({ localEditCropX: 60 }).crop).toBeUndefined()
  expect(read({ localEditCropWidth: null }).crop).toBeUndefined()
  expect(read({ localEditFeatherPercent: 99.6 }).featherPercent).toBe(25)
  expect(read({ localEditFeatherPercent: '9' }).featherPercent).toBe(5)
})

test('a composite is made again when anything it came from changed', () => {
  const stitched = localEditData({
    stitchedSourceAssetId: 'a',
    stitchedEditedAssetId: 'e',
    stitchedRectKey: '10,10,50,40',
    stitchedFeatherPercent: 5,
  })
  const edit = node('n', 'image-local-edit', {
    cropAssetId: 'k',
    assetId: 'done',
    data: { ...region, ...stitched },
  })
  expect(needsStitch(edit, 'a', 'e')).toBe(false)
  expect(needsStitch(edit, 'a', 'other')).toBe(true)
  expect(needsStitch({ ...edit, assetId: undefined }, 'a', 'e')).toBe(true)
  expect(
    needsStitch({ ...edit, data: { ...edit.data, localEditFeatherPercent: 0 } }, 'a', 'e'),
  ).toBe(true)
  expect(needsStitch(edit, 'b', 'e')).toBe(false)
})
