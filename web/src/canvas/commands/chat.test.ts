import { expect, test } from 'vitest'
import { graphOf, node, nodeOf } from '../../model/sample-graph'
import type { CanvasDocument } from '../../model/types'
import { createRunningWork } from '../../runs/running-work'
import { createCanvasSession } from '../../store/create-session'
import { scriptedFetch } from '../../store/scripted-fetch'
import type { Editor } from '../editor'
import { sendMessage } from './chat'

test.each([
  ['alone', [], '写一段提示词'],
  [
    'that a picture is drawn from',
    [['talk.output', 'draw.prompt']],
    '写一段提示词\n你的回复会原样交给下游节点使用。只输出正文，不要前言、解释或 Markdown。',
  ],
])('a conversation %s', async (_, wires, sent) => {
  const cards = [node('talk', 'ai-chat', { modelId: 'm' }), node('draw', 'ai-image-openai')]
  const dataflow = graphOf(cards, wires as [string, string][])
  let canvas = { id: 'c', title: '', revision: 1, state: { dataflow } } as unknown as CanvasDocument
  const { request, calls } = scriptedFetch(({ method, url, body }) => {
    if (url.endsWith('/assistant')) return { reply: '雨后的竹林' }
    if (method === 'PATCH') canvas = { ...canvas, revision: canvas.revision + 1, ...body }
    return { canvas, editable: true }
  })
  const session = createCanvasSession({ request })
  await session.open('c')
  const work = createRunningWork(session)
  const editor = { session, request, work, edit: session.edit } as unknown as Editor

  expect(await sendMessage(editor, 'talk', '写一段提示词')).toBe('')
  const turn = calls.find(({ url }) => url.endsWith('/assistant'))?.body
  expect(turn.messages.at(-1).content).toBe(sent)
  const { messages } = nodeOf(session.state.getState().graph, 'talk')
  expect(messages?.map(({ content }) => content)).toEqual(['写一段提示词', '雨后的竹林'])
})
