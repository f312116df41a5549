import { describe, expect, test } from 'vitest'
import { moveItems } from '../model/graph/move'
import { graphOf, node } from '../model/sample-graph'
import { buildScene } from './scene'

const graph = graphOf(
  [
    node('a', 'text-display', { prompt: '一', height: 210 }),
    node('b', 'ai-chat', { x: 500 }),
    node('c', 'ai-chat', { x: 1000 }),
    node('old', 'model3d'),
  ],
  [
    ['a.output', 'b.text'],
    ['b.output', 'c.text'],
  ],
  { groups: [{ id: 'g', memberIds: ['b', 'c'] }] },
)
const none = { sizes: new Map(), pictures: new Map() }
const protocolOf = () => undefined

describe('a scene', () => {
  const scene = buildScene(graph, none, protocolOf)

  test('places wires at the ports, and leaves removed kinds out', () => {
    expect([...scene.cards.keys()]).toEqual(['a', 'b', 'c'])
    expect(scene.wires.get('a.output>b.text')).toMatchObject({
      output: { x: 240, y: 105 },
      input: { x: 500, y: 20 },
    })
  })

  test('keeps everything that a change did not touch', () => {
    const moved = moveItems(graph, new Map([['a', { x: 10, y: 0 }]]))
    const next = buildScene(moved, none, protocolOf, scene)
    expect(next.cards.get('a')).not.toBe(scene.cards.get('a'))
    expect(next.cards.get('b')).toBe(scene.cards.get('b'))
    expect(next.wires.get('a.output>b.text')).not.toBe(scene.wires.get('a.output>b.text'))
    expect(next.wires.get('b.output>c.text')).toBe(scene.wires.get('b.output>c.text'))
    expect(next.groups).toBe(scene.groups)
  })

  test('follows a measured size', () => {
    const sizes = new Map([['a', { width: 300, height: 400 }]])
    const { output } = buildScene(graph, { ...none, sizes }, protocolOf).wires.get(
      'a.output>b.text',
    ) as { output: object }
    expect(output).toEqual({ x: 300, y: 200 })
  })
})
