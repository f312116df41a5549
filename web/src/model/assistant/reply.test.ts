import { describe, expect, test } from 'vitest'
import { isDestructive, parseWorkflowReply } from './reply'

const stored = '0b8f2c1e-6f1d-4a52-9c53-2d8f4b7c1a90'
const parse = (members: object) => parseWorkflowReply(JSON.stringify({ reply: '好', ...members }))
const passes = (members: object) => {
  try {
    parse(members)
    return true
  } catch (error) {
    expect((error as Error).message).toBe('AI 返回的工作流无效，请重新发送')
    return false
  }
}

test.each([
  '{"reply":" 好 "}',
  '<think>{"reply":1}</think>\n{"reply":"好"}',
  '<THINKING>先想想</thinking>```JSON\n{"reply":"好"}\n```\n',
  '```{"reply":"好"}```',
])('a reply is found inside what models put around it: %s', answer => {
  const reply = parseWorkflowReply(answer)
  expect(reply.reply).toBe('好')
  expect([reply.questions, reply.nodes, reply.deleteLinks, reply.groups]).toEqual([[], [], [], []])
})

test.each([
  '',
  '好的',
  '[]',
  '{}',
  '{"reply":" "}',
  '<think>{"reply":"好"}',
  '```json\n{"reply":"好"}',
])('everything else is refused: %s', answer =>
  expect(() => parseWorkflowReply(answer)).toThrow('AI 返回的工作流无效，请重新发送'),
)

describe('limits', () => {
  const node = (fields: object) => ({ nodes: [{ id: 'n', kind: 'ai-image-qwen', ...fields }] })
  const crop = (x: number, width: number, fields = {}) => ({
    crops: [{ id: 'c', sourceNodeId: stored, rect: { x, y: 0, width, height: 1 }, ...fields }],
  })
  const question = (labels: string[], more = {}) => ({
    questions: [{ id: 'q', prompt: '？', options: labels.map(label => ({ label })) }],
    ...more,
  })
  const note = (width: number) => ({
    notes: [{ action: 'upsert', id: 'n', text: '', x: 0, y: 0, width }],
  })

  test.each<[boolean, object]>([
    [false, { mood: 1 }],
    [false, { nodes: null }],
    [true, { nodes: Array(8).fill({ id: 'n', kind: 'image-local-edit' }) }],
    [false, { nodes: Array(9).fill({ id: 'n', kind: 'ai-tts' }) }],
    [false, node({ kind: 'image-prompt-extract' })],
    [false, node({ title: null })],
    [false, node({ seed: 1 })],
    [true, node({ title: '', prompt: '字'.repeat(7000), quantity: 4, aspectRatio: '2:3' })],
    [false, node({ prompt: '字'.repeat(100_001) })],
    [false, node({ quantity: 5 })],
    [false, node({ aspectRatio: '21:9' })],
    [false, node({ position: { x: 1 } })],
    [true, crop(0.7, 0.3)],
    [false, crop(0.8, 0.201)],
    [false, crop(0, 0)],
    [false, crop(0, 1, { sourceNodeId: 'new' })],
    [true, question([' 写实 ', '水彩'])],
    [false, question(['写实', ' '])],
    [false, question(['写实'])],
    [false, question(['写实', '水彩'], node({}))],
    [true, question(['写实', '水彩'], { wireStyle: 'rounded' })],
    [false, { deleteNodes: ['new'] }],
    [true, note(80)],
    [false, note(79)],
    [false, { notes: [{ action: 'delete', id: 'n' }] }],
    [false, { groups: [{ action: 'upsert', id: 'g', memberIds: ['a'] }] }],
    [false, { wireStyle: 'straight' }],
  ])('%s: %o', (expected, members) => expect(passes(members)).toBe(expected))

  test('what is left out gets its usual value', () => {
    expect(parse(crop(0, 1)).crops[0].assetIndex).toBe(0)
    expect(parse(question([' 写实 ', '水彩'])).questions[0]).toMatchObject({
      multiple: false,
      options: [{ label: '写实' }, { label: '水彩' }],
    })
  })
})

test('taking something away is destructive, changing it is not', () => {
  const group = { action: 'upsert', id: stored, memberIds: ['a', 'b'] }
  expect(isDestructive(parse({ groups: [group] }))).toBe(false)
  expect(isDestructive(parse({ groups: [group, { action: 'delete', id: stored }] }))).toBe(true)
  expect(isDestructive(parse({ deleteLinks: [stored] }))).toBe(true)
})
