import { describe, expect, test } from 'vitest'
import { linkLabel } from '../flow/link-label'
import { alignSelection, distributeSelection, tidyCanvas } from '../graph/layout'
import { findStackTarget } from '../graph/stacks'
import { graphOf, link, node } from '../sample-graph'
import type { Box, Dataflow } from '../types'
import { overlap } from './box'
import { cardWidth, estimatedHeight } from './cards'
import { findFreeSpot } from './free-spot'
import { itemsInMarquee, pointsNearWire, resizeTextBox, tracePoints } from './gestures'
import { contentBoxes, layoutItems } from './items'
import { passesThrough } from './polyline'
import { portPoints, shownPorts } from './ports'
import {
  backgroundPattern,
  boxOnScreen,
  fitAll,
  fitBox,
  fitReadable,
  panTo,
  revealCard,
  zoomAt,
  zoomLabel,
} from './view'
import { routeWire } from './wire-route'
import { wirePath } from './wires'

const box = (x: number, y: number, width: number, height: number): Box => ({ x, y, width, height })

/** Cards measured 100 wide and high unless said otherwise. */
function cards(places: [string, number, number, number?][], links: [string, string][] = []) {
  const graph = graphOf(
    places.map(([id, x, y]) => node(id, 'text-display', { x, y })),
    links,
  )
  const sizes = new Map(places.map(([id, , , width]) => [id, { width: width ?? 100, height: 100 }]))
  return { graph, sizes, ids: places.map(([id]) => id) }
}
const placesOf = (graph: Dataflow) => graph.nodes.map(({ x, y }) => [x, y])

describe('layout tools', () => {
  test.each([
    [
      'left',
      [
        [0, 0],
        [100, 50],
        [0, 300],
      ],
    ],
    [
      'right',
      [
        [300, 0],
        [400, 50],
        [400, 300],
      ],
    ],
    [
      'top',
      [
        [0, 0],
        [130, 0],
        [400, 0],
      ],
    ],
    [
      'bottom',
      [
        [0, 300],
        [130, 300],
        [400, 300],
      ],
    ],
  ] as const)('aligning %s stops at what is in the way', (side, expected) => {
    const { graph, sizes, ids } = cards([
      ['a', 0, 0],
      ['b', 130, 50],
      ['c', 400, 300],
    ])
    expect(placesOf(alignSelection(graph, ids, side, { sizes }))).toEqual(expected)
  })

  test('distributing keeps both ends', () => {
    const { graph, sizes, ids } = cards([
      ['a', 0, 0],
      ['b', 100, 0],
      ['c', 500, 0],
    ])
    expect(placesOf(distributeSelection(graph, ids, 'x', { sizes }))[1]).toEqual([250, 0])
    const tight = cards([
      ['a', 0, 0, 300],
      ['b', 10, 0],
      ['c', 100, 0],
    ])
    expect(placesOf(distributeSelection(tight.graph, tight.ids, 'x', tight))[1]).toEqual([50, 0])
    expect(distributeSelection(graph, ['a', 'b'], 'x')).toBe(graph)
  })

  test('tidying lays a chain out in columns, and single things after it', () => {
    const { graph, sizes } = cards(
      [
        ['c', 0, 0],
        ['note', 10, 10],
        ['a', 20, 500],
        ['b', 40, 90],
      ],
      [
        ['a.output', 'b.text'],
        ['b.output', 'c.text'],
      ],
    )
    const tidied = tidyCanvas(graph, { sizes })
    expect(placesOf(tidied)).toEqual([
      [464, 0],
      [0, 212],
      [0, 0],
      [232, 0],
    ])
    expect(tidyCanvas(tidied, { sizes })).toBe(tidied)
  })

  test('a group moves as one', () => {
    const { graph, sizes } = cards([
      ['a', 0, 0],
      ['b', 300, 0],
      ['c', 900, 40],
    ])
    const grouped = { ...graph, groups: [{ id: 'g', memberIds: ['b', 'c'] }] }
    expect(layoutItems(grouped, { sizes })[1]).toEqual({ id: 'g', ...box(282, -34, 736, 192) })
    const aligned = alignSelection(grouped, ['a', 'g'], 'left', { sizes })
    expect(placesOf(aligned)).toEqual([
      [0, 0],
      [118, 0],
      [718, 40],
    ])
  })

  test('a free spot is beside, below or where it was wanted', () => {
    const items = [box(0, 0, 240, 100)]
    expect(findFreeSpot(items, box(0, 0, 240, 400))).toEqual({ x: 0, y: 204 })
    expect(findFreeSpot(items, box(10, 0, 40, 400), 10)).toEqual({ x: 10, y: 204 })
    expect(findFreeSpot(items, box(200, 0, 240, 400))).toEqual({ x: 312, y: 0 })
    expect(findFreeSpot(items, box(312, 0, 240, 400))).toEqual({ x: 312, y: 0 })
  })

  test('a picture keeps its size when it lies on others', () => {
    const pictures = new Map([['new', { width: 768, height: 1360 }]])
    const widthOf = (...assetIds: string[]) => {
      const card = node('a', 'image-display', { assetIds, activeIndex: assetIds.length - 1 })
      return cardWidth(graphOf([card], []), card, pictures)
    }
    expect(widthOf('old', 'new')).toBe(widthOf('new'))
    expect(widthOf('new', 'unmeasured')).toBe(widthOf('new'))
  })
})

describe('ports', () => {
  const ports = (fields: object, links: [string, string][] = [], protocol?: string) => {
    const graph = graphOf(
      [node('n', 'ai-video-minimax', fields), node('i', 'image-display')],
      links,
    )
    return shownPorts(graph, graph.nodes[0], protocol).map(
      ({ id, inactive }) => id + (inactive ? '!' : ''),
    )
  }
  const h3 = 'minimax-v2-video-generation'

  test('references of a video node show only when its mode takes them', () => {
    expect(ports({}, [], h3)).toEqual(['prompt', 'image', 'last-frame', 'video'])
    expect(ports({}, [['i.output', 'n.reference-images']], h3)).toContain('reference-images!')
    expect(ports({ data: { videoInputMode: 'references' } }, [], h3)).toHaveLength(6)
    expect(ports({})).toHaveLength(6)
  })

  test('sit beside the picture, or in rows', () => {
    const graph = graphOf([
      node('card', 'image-display', { assetIds: ['a', 'b'] }),
      node('ai', 'ai-image-openai'),
    ])
    const [card, ai] = graph.nodes
    const places = (of: typeof card, height?: number) =>
      Object.fromEntries(portPoints(of, shownPorts(graph, of), box(10, 20, 560, 500), height))
    expect(places(card, 400)).toEqual({
      image: { x: 10, y: 192 },
      images: { x: 10, y: 220 },
      output: { x: 570, y: 220 },
      outputs: { x: 570, y: 248 },
    })
    expect(places(ai)).toMatchObject({ prompt: { x: 10, y: 40 }, mask: { x: 10, y: 124 } })
    expect(estimatedHeight(ai)).toBe(474)
    expect(estimatedHeight({ ...ai, collapsed: true })).toBe(118)
  })
})

describe('wires', () => {
  const card = box(0, 0, 320, 300)

  test('a curve leaves to the right and enters from the left', () => {
    const path = wirePath('bezier', { x: 0, y: 0 }, { x: 100, y: 100 }, card, card)
    expect(path).toBe('M0 0C64 0 36 100 100 100')
  })

  test('an angular wire turns halfway when nothing is in the way', () => {
    const path = wirePath(
      'rounded',
      { x: 320, y: 60 },
      { x: 520, y: 260 },
      card,
      box(520, 200, 320, 300),
    )
    expect(path).toBe('M320 60L388 60Q420 60 420 92L420 228Q420 260 452 260L520 260')
  })

  test('routes keep out of both cards and never turn back', () => {
    let seed = 3
    const random = (max: number) => {
      seed = (seed * 16807) % 2147483647
      return Math.floor((seed / 2147483647) * max)
    }
    let around = 0
    for (let i = 0; i < 2000; i++) {
      const target = box(
        random(1600) - 800,
        random(1600) - 800,
        200 + random(360),
        150 + random(500),
      )
      const [a, b] = [
        { x: 320, y: 60 },
        { x: target.x, y: target.y + 90 },
      ]
      const isClose =
        target.x < 380 &&
        target.x + target.width > -60 &&
        target.y < 360 &&
        target.y + target.height > -60
      if (isClose || b.x > a.x) continue
      const route = routeWire(a, b, card, target)
      if (!route) throw new Error(`no way to ${JSON.stringify(target)}`)
      const stretches = route.slice(1).map((point, k) => [route[k], point] as const)
      expect([route[0], route.at(-1)]).toEqual([a, b])
      expect(route[1].x).toBeGreaterThan(a.x)
      expect(route.at(-2)?.x).toBeLessThan(b.x)
      expect(
        stretches.some(([p, q]) => passesThrough(p, q, card) || passesThrough(p, q, target)),
      ).toBe(false)
      around++
    }
    expect(around).toBeGreaterThan(500)
  })

  test('say what they carry', () => {
    const graph = graphOf([
      node('text', 'text-display', { prompt: ` 一  二\n${'字'.repeat(90)}` }),
      node('card', 'image-display', { assetIds: ['a', 'b'] }),
      node('film', 'video-display'),
    ])
    const label = (from: string, fields: object = {}) => linkLabel(graph, link(from, 'x.y', fields))
    expect(label('text.output')).toBe(`一 二 ${'字'.repeat(83)}…`)
    expect(label('card.outputs')).toBe('图像集 · 2 张')
    expect(label('card.output')).toBe('图像')
    expect(label('film.output')).toBe('视频 · 暂无内容')
  })
})

describe('view', () => {
  const stage = { width: 1400, height: 900 }

  test('zooming keeps the point under the pointer and stops at the limits', () => {
    const view = { x: 10, y: 20, scale: 1 }
    expect(zoomAt(view, { x: 110, y: 20 }, 2)).toEqual({ x: -90, y: 20, scale: 2 })
    const closest = { ...view, scale: 256 }
    expect(zoomAt(closest, { x: 0, y: 0 }, 1.2)).toBe(closest)
    expect([0.00123, 0.0567, 1.234].map(zoomLabel)).toEqual(['0.123%', '5.7%', '123%'])
  })

  test('fitting leaves room for the bars and the panel', () => {
    expect(fitBox(box(0, 0, 1288, 100), stage, 2)).toEqual({ x: 88, y: 377, scale: 1 })
    const panel = (x: number, y: number, widened = false) => {
      return { ...box(x, y, widened ? 384 : 600, stage.height - y - 12), widened }
    }
    expect(fitBox(box(0, 0, 888, 100), stage, 2, panel(1016, 0, true))?.scale).toBe(1)
    // Below a card stand its name, also above attached pictures, and what can be done with it.
    for (const top of [808, 500, 100]) {
      const bar = panel(400, top)
      const card = box(0, 0, 500, 400)
      const view = fitBox(card, stage, 1.2, bar)
      if (!view) throw new Error('nothing is shown')
      const shown = boxOnScreen(card, view)
      expect(shown.width).toBeGreaterThan(250)
      expect(overlap({ ...shown, height: shown.height + 50 + 24 }, bar)).toBe(false)
    }
    expect(fitBox(box(0, 0, 10, 10), { width: 100, height: 900 }, 1)).toBeUndefined()
    // What would be too small to read only fits in its width; a view that is small already stays so.
    expect(fitReadable(box(0, 0, 1288, 4000), stage, 1)).toEqual({ x: 88, y: 80, scale: 1 })
    expect(fitReadable(box(0, 0, 1288, 100), stage, 0.5)).toEqual(
      fitBox(box(0, 0, 1288, 100), stage, 0.5),
    )
    expect(fitAll(box(0, 0, 2640, 100), stage, false)).toEqual({ x: 40, y: 425, scale: 0.5 })
  })

  test('a sheet out of sight is brought in no further than needed', () => {
    const view = { x: 0, y: 0, scale: 0.5 }
    expect(panTo(box(200, 200, 600, 400), view, stage)).toEqual(view)
    expect(panTo(box(2600, 200, 600, 400), view, stage)).toEqual({ x: -224, y: 0, scale: 0.5 })
    expect(panTo(box(200, 0, 9000, 400), view, stage)).toEqual({ x: -12, y: 80, scale: 0.5 })
  })

  test('a card in sight stays where it is', () => {
    const view = { x: 0, y: 0, scale: 1 }
    expect(revealCard(box(100, 100, 300, 300), view, stage)).toBeUndefined()
    expect(revealCard(box(100, 100, 300, 300), { ...view, scale: 0.6 }, stage)?.scale).toBe(0.85)
    const panel = { x: 300, y: 0, width: 300, height: 300, widened: false }
    expect(revealCard(box(100, 100, 300, 300), view, stage, panel)?.scale).toBe(1)
  })

  test('the pattern stays between 18 and 36 pixels', () => {
    for (const scale of [0.001, 0.3, 0.75, 1, 1.5, 90]) {
      const spacing = backgroundPattern('dots', { x: 5, y: 5, scale })?.spacing
      expect(spacing).toBeGreaterThanOrEqual(18)
      expect(spacing).toBeLessThan(36)
    }
  })
})

describe('gestures', () => {
  const items = [
    { id: 'inside', ...box(10, 10, 20, 20) },
    { id: 'touched', ...box(90, 90, 50, 50) },
  ]
  test.each([
    ['down', { x: 0, y: 0 }, { x: 100, y: 100 }, ['inside']],
    ['up', { x: 100, y: 100 }, { x: 0, y: 0 }, ['inside', 'touched']],
    ['without height', { x: 0, y: 15 }, { x: 100, y: 15 }, []],
  ])('a marquee drawn %s', (_, start, end, expected) => {
    expect(itemsInMarquee(items, start, end)).toEqual(expected)
  })

  test('a text box keeps its opposite corner and its smallest size', () => {
    const text = box(100, 100, 300, 300)
    expect(resizeTextBox(text, 'top-left', { x: 500, y: 20 })).toEqual(box(240, 120, 160, 280))
    expect(resizeTextBox(text, 'bottom-right', { x: 50, y: -200 })).toEqual(box(100, 100, 350, 210))
  })

  test('the cut trace tests close points near a wire only', () => {
    const points = tracePoints({ x: 0, y: 50 }, { x: 300, y: 50 })
    expect(points).toHaveLength(201)
    const near = pointsNearWire(points, box(100, 40, 6, 20), { width: 104, height: 100 })
    expect([near[0].x, near.at(-1)?.x]).toEqual([97.5, 103.5])
  })

  test('a picture is dropped on the nearest one that can take it, in a group as well', () => {
    const cards = ['a', 'b', 'c', 'd'].map((id, i) =>
      node(id, i === 1 ? 'text-display' : 'image-display', { assetId: id, x: i * 100 }),
    )
    const graph = graphOf(cards, [], { groups: [{ id: 'g', memberIds: ['b', 'c'] }] })
    expect(findStackTarget(graph, 'a', contentBoxes(graph))).toBe('c')
  })
})
