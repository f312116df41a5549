import { basename, dirname } from 'node:path'
import { describe, expect, test } from 'vitest'
import contract from '../../../../src/assistant/contract.json'
import shapes from '../../../../tests/assistant/plan_shapes.json'
import { nodeKinds } from '../nodes/kinds'
import { isCreatable, isDestructive, parseWorkflowReply, type WorkflowReply } from './reply'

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

/** Every field, at every depth. Of notes and groups only those that stay: what is deleted has no fields to miss. */
type Whole<T> = T extends readonly (infer Item)[]
  ? Whole<Exclude<Item, { action: 'delete' }>>[]
  : T extends object
    ? { [Key in keyof T]-?: Whole<Exclude<T[Key], undefined>> }
    : unknown

/** What stands at a place such as “/nodes/0/title”. */
const valueAt = (plan: object, place: string) =>
  place
    .split('/')
    .filter(Boolean)
    .reduce<unknown>((item, key) => Reflect.get(item as object, key), plan)

/** The server reads the same file. */
describe('the shape that plans have here and there', () => {
  test('is known with each of its fields', () => {
    const { change, question } = shapes
    // One that is missing there does not compile.
    const whole: Whole<WorkflowReply> = {
      ...change.plan,
      questions: question.plan.questions,
      notes: change.plan.notes.filter(note => note.text !== undefined),
      groups: change.plan.groups.filter(group => group.memberIds !== undefined),
    }
    expect(whole.run).toEqual(parse(change.plan).run)
    for (const { plan } of Object.values(shapes)) expect(parse(plan)).toEqual(plan)
  })

  test.each(Object.entries(shapes))('keeps the limits of a %s', (_, { plan, limits, refused }) => {
    const takes = (place: string, value: unknown) => {
      const changed = structuredClone(plan)
      Reflect.set(valueAt(changed, dirname(place)) as object, basename(place), value)
      return passes(changed)
    }
    for (const [place, [least, most]] of Object.entries(limits)) {
      const present = valueAt(plan, place)
      const sized = (size: number) => {
        if (typeof present === 'number') return size
        return Array.isArray(present) ? Array(size).fill(present[0]) : 'a'.repeat(size)
      }
      const sizes = [least - 1, least, most, most + 1]
      const possible = sizes.filter(size => size >= 0 || typeof present === 'number')
      const taken = possible.filter(size => takes(place, sized(size)))
      expect(taken, place).toEqual([least, most])
    }
    for (const [place, values] of Object.entries<unknown[]>(refused)) {
      const taken = values.filter(value => takes(place, value))
      expect(taken, place).toEqual([])
    }
  })

  test('has the kinds of nodes that the assistant is told of', () => {
    for (const kind of contract.kinds)
      expect(passes({ nodes: [{ id: 'n', kind }] }), kind).toBe(true)
    expect(contract.createKinds.toSorted()).toEqual(nodeKinds.filter(isCreatable).toSorted())
  })
})

describe('limits', () => {
  const node = (fields: object) => ({ nodes: [{ id: 'n', kind: 'ai-image-qwen', ...fields }] })
  const question = (labels: string[], more = {}) => ({
    questions: [{ id: 'q', prompt: '？', options: labels.map(label => ({ label })) }],
    ...more,
  })

  test.each<[boolean, object]>([
    [false, { mood: 1 }],
    [false, { nodes: null }],
    [true, { nodes: Array(8).fill({ id: 'n', kind: 'image-local-edit' }) }],
    [false, node({ title: null })],
    [false, node({ seed: 1 })],
    [true, node({ title: '', prompt: '字'.repeat(7000), quantity: 4, aspectRatio: '2:3' })],
    [true, question([' 写实 ', '水彩'])],
    [false, question(['写实', ' '])],
    [false, question(['写实', '水彩'], node({}))],
    [true, question(['写实', '水彩'], { wireStyle: 'rounded' })],
  ])('%s: %o', (expected, members) => expect(passes(members)).toBe(expected))

  test('what is left out gets its usual value', () => {
    const rect = { x: 0, y: 0, width: 1, height: 1 }
    const { crops } = parse({ crops: [{ id: 'c', sourceNodeId: stored, rect }] })
    expect(crops[0].assetIndex).toBe(0)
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
