import { expect, test } from 'vitest'
import { addReply, addUserMessage, chatText } from '../model/nodes/chat'
import { scriptedFetch } from '../store/scripted-fetch'
import { askAssistant, extractPrompt } from './assistant'

const messages = Array.from({ length: 45 }, (_, i) => ({
  id: `m${i}`,
  role: i % 2 ? ('assistant' as const) : ('user' as const),
  content: `${i}`,
}))

test('the first wish and the newest messages go out, named by the newest', async () => {
  const { request, calls } = scriptedFetch(() => ({ reply: '好' }))
  expect(await askAssistant(request, 'c', { messages, imageAssetIds: [] })).toBe('好')
  const [{ body }] = calls
  expect(body.clientRequestId).toBe('m44')
  expect(body.messages).toHaveLength(39)
  expect(body.messages.slice(0, 3).map(({ content }: { content: string }) => content)).toEqual([
    '0',
    '1',
    '8',
  ])
  expect(Object.keys(body)).toEqual(['clientRequestId', 'messages'])
})

test.each([
  [{ reply: '  ' }, 'AI 未返回内容，请重试'],
  [{ status: 502 }, 'AI 暂时无法回复，请重试'],
  [{ status: 503, error: '没有可用的模型' }, '没有可用的模型'],
])('%o: %s', async (answer, message) => {
  const { request } = scriptedFetch(() => answer)
  await expect(askAssistant(request, 'c', { messages })).rejects.toThrow(message)
})

test('a picture is described in the style and language that were chosen', async () => {
  const { request, calls } = scriptedFetch(() => ({ reply: 'Subject: tea' }))
  const style = { type: 'structured', language: 'en' }
  await extractPrompt(request, 'c', { assetId: 'a', style })
  expect(calls[0].body.imageAssetIds).toEqual(['a'])
  expect(calls[0].body.messages[0].content).toMatch(/字段依次为Subject, Scene.*Details。使用英文/)
  await expect(extractPrompt(request, 'c', { style })).rejects.toThrow('请先连接一张图像')
})

test.each([
  ['接', '写', undefined, undefined],
  ['接', ' ', undefined, '接'],
  ['', '写', undefined, '写'],
  ['', '写', 'linked', '写'],
  ['接', '写', 'local', '写'],
  ['接', '写', 'linked', '接'],
  ['接', '写', 'append', '接\n写'],
  [' ', '写', 'append', '写'],
] as const)('linked %j and typed %j, %s: %j', (linked, typed, source, text) => {
  expect(chatText(linked, typed, source)).toBe(text)
})

test('a conversation grows to five hundred messages, and is only repeated after a question', () => {
  const full = Array.from({ length: 500 }, (_, i) => ({ ...messages[0], id: `${i}` }))
  const grown = addUserMessage(full, ' 问 ')
  expect(grown).toHaveLength(500)
  expect(grown?.at(-1)).toMatchObject({ role: 'user', content: '问' })
  expect(addUserMessage(full, ' ')).toBeUndefined()
  expect(addUserMessage(full, '', true)).toEqual(full)
  expect(addUserMessage(addReply(full, '答'), '', true)).toBeUndefined()
})
