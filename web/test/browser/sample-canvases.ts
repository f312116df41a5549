import { readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { createCanvas, listCanvases, saveCanvas } from '../../src/api/canvases'
import { requestJson } from '../../src/api/request'
import { newId } from '../../src/model/new-id'
import { newNode } from '../../src/model/nodes/kinds'
import type { Dataflow, DataflowNode, Id, NodeKind } from '../../src/model/types'
import type { Program } from './program'

/** A canvas in the making: `picture` uploads a file from `test/pictures`, `speech` a recording; both give its id. */
interface Sample {
  title: string
  graph: (
    picture: (name: string) => Promise<Id>,
    speech: () => Promise<Id>,
  ) => Promise<Partial<Dataflow>>
}

const node = (kind: NodeKind, x: number, y: number, fields: Partial<DataflowNode> = {}) => ({
  ...newNode(kind, newId(), { x, y }),
  ...fields,
})

const prints = (...names: string[]): Sample['graph'] => {
  return async picture => {
    const nodes: DataflowNode[] = []
    for (const name of names.toReversed()) {
      const assetId = await picture(name)
      nodes.push(
        node('image-display', nodes.length * 600, 0, {
          assetId,
          assetIds: [assetId],
          status: 'ready',
        }),
      )
    }
    return { nodes }
  }
}

const script: Sample['graph'] = async (_picture, speech) => {
  const assetId = await speech()
  const sound = { assetId, assetIds: [assetId], status: 'ready' as const }
  const rows = [
    [
      node('text-display', 0, 0, { title: '口播稿', prompt: '各位好，今天去看一座茶山。' }),
      node('ai-video-minimax', 400, 100, { prompt: '对口型，近景' }),
      ['output', 'prompt'],
    ],
    [
      node('ai-tts', 0, 200, { prompt: '温润男声' }),
      node('audio-display', 400, 300, { title: '旁白', prompt: '混响少一点', ...sound }),
      ['audio', 'audio'],
    ],
    [
      node('text-display', 0, 400, { title: '字幕', prompt: '逐句分行' }),
      node('text-display', 400, 500, { title: '上屏文字', prompt: '白字，无描边' }),
      ['output', 'text'],
    ],
  ] as const
  return {
    nodes: rows.flatMap(row => [row[0], row[1]]),
    links: rows.map(([from, to, [output, input]]) => ({
      id: newId(),
      from: { nodeId: from.id, portId: output },
      to: { nodeId: to.id, portId: input },
    })),
  }
}

const interview =
  '采访提纲\n一、什么时候开始做纸\n二、一张纸从竹到成要几天\n三、手上最难教的一步\n四、雨季怎么晾\n五、想把哪张留给孙女看'

/** A picture that is being made over: photographs in a group, a brief, and the order that uses them. */
async function campaign(picture: (name: string) => Promise<Id>): Promise<Partial<Dataflow>> {
  const print = async (name: string, title: string, y: number, height: number) => {
    const assetId = await picture(name)
    const size = { width: 260, height, assetId, assetIds: [assetId], status: 'ready' as const }
    return node('image-display', 0, y, { ...size, title })
  }
  const tin = await print('tin3w', '茶罐实拍', 0, 200)
  const garden = await print('terr1', '三号茶园航拍', 300, 200)
  const brief = node('text-display', 0, 680, {
    width: 260,
    prompt: '岭上白茶，明前头采。\n晨雾、远山、一盏茶。\n留白不少于三分之一。',
  })
  const order = node('ai-image-nano-banana', 560, 0, {
    width: 320,
    prompt: '保留茶罐与标签，换成灰绿色的墙和台面。左侧来光，墙上落一片竹影。画面安静，不加文字。',
  })
  const wire = (from: DataflowNode, portId: string, input: string) => ({
    id: newId(),
    from: { nodeId: from.id, portId },
    to: { nodeId: order.id, portId: input },
  })
  return {
    nodes: [tin, garden, brief, order],
    links: [wire(tin, 'output', 'source'), wire(garden, 'output', 'reference')],
    notes: [
      { id: newId(), x: 1000, y: 480, width: 240, text: '客户周四下午看样，\n先给 4:5 和 16:9。' },
    ],
    groups: [{ id: newId(), title: '实拍与参考', memberIds: [tin.id, garden.id] }],
  }
}

/** One card of every kind that calls a service, as it looks before, after and when it went wrong. */
async function orders(): Promise<Partial<Dataflow>> {
  const message = (role: 'user' | 'assistant', content: string) => ({ id: newId(), role, content })
  const wide = { width: 320 }
  return {
    nodes: [
      node('ai-image-seedream', 0, 0, {
        ...wide,
        prompt: '茶山晨雾，远处一轮红日，留白三分之一',
        status: 'error',
        error: '提示词没有通过服务商的审核，请修改后重试',
      }),
      node('ai-video-minimax', 400, 0, { ...wide, prompt: '镜头缓慢推近茶盏，热气升起' }),
      node('ai-tts', 800, 0, { ...wide, prompt: '岭上白茶，明前头采。' }),
      node('ai-chat', 1200, 0, {
        ...wide,
        messages: [
          message('user', '给春茶想一句短的广告语'),
          message('assistant', '山还没醒，茶先醒了。'),
        ],
      }),
    ],
  }
}

/** A region of a picture that is painted anew. */
const repainting: Sample['graph'] = async picture => {
  const [assetId, editedId] = [await picture('mount1'), await picture('mount3')]
  const source = node('image-display', 0, 0, { assetId, assetIds: [assetId], status: 'ready' })
  const edited = { title: '重画的远山', assetId: editedId, assetIds: [editedId] }
  const result = node('image-display', 0, 420, { ...edited, status: 'ready' })
  const region = node('image-local-edit', 640, 0, { width: 320 })
  return {
    nodes: [source, result, region],
    links: (
      [
        [source, 'source'],
        [result, 'edited'],
      ] as const
    ).map(([from, portId]) => ({
      id: newId(),
      from: { nodeId: from.id, portId: 'output' },
      to: { nodeId: region.id, portId },
    })),
  }
}

const samples: Sample[] = [
  { title: '岭上白茶春季主视觉', graph: campaign },
  { title: '海边民宿短片', graph: prints('sea1', 'arch2', 'sea2') },
  { title: '陶器上新详情页', graph: prints('vase2') },
  {
    title: '造纸人采访',
    graph: async () => ({
      nodes: [],
      notes: [{ id: newId(), x: 0, y: 0, width: 320, text: interview }],
    }),
  },
  { title: '节气海报二十四张', graph: prints('mount3', 'mount4', 'terr1') },
  { title: '口播与字幕流程', graph: script },
  { title: '春季广告分镜', graph: orders },
  { title: '夜航片头', graph: prints('mount4', 'sea2') },
  { title: '远山局部重画', graph: repainting },
]

/** Fills a new profile with work as its user would have made it. */
export async function createSampleCanvases({ request }: Program): Promise<void> {
  // The first look at the library brings the tutorial; it shall stand behind the others.
  await listCanvases(request)
  for (const { title, graph } of samples.toReversed()) {
    const canvas = await createCanvas(request)
    const dataflow = {
      nodes: [],
      links: [],
      ...(await graph(
        name => upload(request, canvas.id, `../pictures/${name}.jpg`, 'image/jpeg'),
        () => upload(request, canvas.id, speechFile, 'audio/mpeg'),
      )),
    }
    await saveCanvas(request, { ...canvas, title, state: { ...canvas.state, dataflow } })
  }
}

const speechFile = '../../../tests/support/ai_services/speech.mp3'

/** Stores a file of this folder's surroundings with a canvas. */
export async function upload(
  request: typeof fetch,
  canvasId: Id,
  path: string,
  type: string,
): Promise<Id> {
  const file = readFileSync(join(import.meta.dirname, path))
  const form = new FormData()
  form.append('file', new File([file], basename(path), { type }))
  const answer = await requestJson<{ asset: { id: Id } }>(
    request,
    `/api/ai-canvases/${canvasId}/assets`,
    { method: 'POST', body: form },
  )
  return answer.asset.id
}
