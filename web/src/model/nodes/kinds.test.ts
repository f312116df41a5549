import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { node } from '../sample-graph'
import type { NodeKind } from '../types'
import { cardHeading, imageDisplaySize, isAiKind, isImageKind, portsOf } from './kinds'

test('a file offers what its type can give', () => {
  const outputs = (fields: object) =>
    portsOf(node('f', 'file-link', fields)).map(port => `${port.id}:${port.type}`)
  expect(outputs({})).toEqual(['file:FileRef'])
  expect(outputs({ assetId: 'a', data: { mimeType: 'audio/wav' } })).toEqual([
    'file:FileRef',
    'output:Audio',
    'transcript:Text',
  ])
  expect(outputs({ assetId: 'a', data: { mimeType: 'video/mp4' } })).toEqual([
    'file:FileRef',
    'output:Video',
    'frame:Image',
  ])
  expect(outputs({ assetId: 'a' })).toEqual(['file:FileRef', 'output:Text'])
})

test('the assistant is told of no port that a card lacks, as a plan that wires it fails', () => {
  const path = new URL('../../../../src/assistant/contract.json', import.meta.url)
  const { ports } = JSON.parse(readFileSync(path, 'utf8')) as { ports: Record<NodeKind, unknown[]> }
  for (const [kind, told] of Object.entries(ports)) {
    expect(portsOf(node('n', kind as NodeKind)), kind).toEqual(expect.arrayContaining(told))
  }
})

test('headings name the series, the status or nothing', () => {
  const heading = (...args: Parameters<typeof cardHeading>) =>
    Object.values(cardHeading(...args)).join(' | ')
  expect(heading(node('a', 'ai-image-adai'))).toBe('AI 生图 | AD 系列')
  expect(heading(node('a', 'ai-video-dreamina'))).toBe('AI 视频 | 即梦')
  expect(heading(node('a', 'ai-chat', { title: '助手', status: 'stale' }))).toBe(
    '助手 | 输入已更新',
  )
  expect(heading(node('a', 'ai-chat'), true)).toBe('AI 对话 | 生成中')
  expect(heading(node('a', 'image-display', { title: '猫', status: 'ready' }))).toBe('图像 | ')
})

test('pictures keep their shape and fit the card', () => {
  expect(imageDisplaySize(200, 100)).toEqual({ width: 200, height: 100 })
  const large = imageDisplaySize(4000, 3000)
  expect(large.width).toBeCloseTo(560)
  expect(large.height).toBeCloseTo(420)
  expect(imageDisplaySize(1000, 4000).height).toBeCloseTo(440)
})

test('a kind of another version is drawn plainly and never runs', () => {
  const kind = 'ai-image-hologram' as NodeKind
  const unknown = { id: 'u', kind, x: 0, y: 0, width: 240, height: 148, collapsed: false }
  expect(portsOf(unknown)).toEqual([])
  expect(cardHeading(unknown).title).toBe('无法识别的节点')
  expect([isImageKind(kind), isAiKind(kind)]).toEqual([false, false])
})
