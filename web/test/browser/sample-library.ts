import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { listCanvases } from '../../src/api/canvases'
import { libraryRequest, type Publication, publish } from '../../src/api/library'
import type { SharedItem } from '../../src/model/library/items'
import { templateFromGroup, templateFromSelection } from '../../src/model/library/template'
import type { CanvasDocument } from '../../src/model/types'
import type { Program } from './program'
import { upload } from './sample-canvases'

/** Makes a folder the shared library of a program, which then publishes under that name. */
export async function connectLibrary(
  { request }: Program,
  folder: string,
  authorName: string,
): Promise<void> {
  mkdirSync(folder, { recursive: true })
  await libraryRequest(request, 'config', { sharedLibraryRoot: folder, authorName })
}

/** Where a program may share things: beside its profile, and gone with it. */
export const sharedFolder = ({ dataRoot }: Program) => join(dataRoot, '../../shared')

type Sample = (
  canvas: (title: string) => CanvasDocument,
  request: typeof fetch,
) => Publication | Promise<Publication>

const prompt = (title: string, text: string, ...tags: string[]): Sample => {
  return () => ({ kind: 'prompt', title, prompt: text, tags })
}

/** The picture on a card of a canvas, counted from the first. */
const picture = (title: string, index: number): Sample => {
  return canvas => {
    const { id, state } = canvas(title)
    const assetId = state.dataflow?.nodes.filter(node => node.assetId)[index].assetId ?? ''
    return { kind: 'media', canvasId: id, assetId, title: '图片' }
  }
}

const film: Sample = async (canvas, request) => {
  const { id } = canvas('夜航片头')
  const assetId = await upload(request, id, '../pictures/mount1.jpg', 'image/jpeg')
  return { kind: 'media', canvasId: id, assetId, title: '视频' }
}

const whole = (from: string, title: string, ...tags: string[]): Sample => {
  return canvas => {
    const { id, state } = canvas(from)
    const graph = state.dataflow && templateFromSelection(state.dataflow)
    if (!graph) throw new Error(`${from} is empty`)
    const scope = { workflowScope: 'canvas', background: 'dots' } as const
    return { kind: 'template', canvasId: id, title, tags, graph, ...scope }
  }
}

const group = (from: string, title: string): Sample => {
  return canvas => {
    const { id, state } = canvas(from)
    const { dataflow } = state
    const graph = dataflow && templateFromGroup(dataflow, [dataflow.groups?.[0].id ?? ''])
    if (!graph) throw new Error(`${from} has no group`)
    const scope = { workflowScope: 'group', background: 'dots' } as const
    return { kind: 'template', canvasId: id, title, tags: [], graph, ...scope }
  }
}

/** What each member has published, the newest first, and the names that were given to pictures later. */
const shared: [author: string, sample: Sample, name?: string][] = [
  ['林夏', group('岭上白茶春季主视觉', '一罐四景')],
  ['林夏', picture('岭上白茶春季主视觉', 0), '灰绿台面'],
  [
    '林夏',
    prompt(
      '雾山主视觉',
      '晨雾远山，左侧来光。台面留出三分之一空白，右边两块溪石压住画面，不加文字。',
    ),
  ],
  ['陈默', film, '晨雾推近'],
  ['苏禾', picture('节气海报二十四张', 1), '远山底纹'],
  ['林夏', whole('海边民宿短片', '民宿短片全流程', '短片', '民宿')],
  ['苏禾', picture('节气海报二十四张', 0), '三号茶园航拍'],
  ['周砚', picture('海边民宿短片', 1)],
  [
    '陈默',
    prompt(
      '慢推长镜',
      '手持，慢推，不切镜。海面只有一道光，浪声先于画面半秒进来，结尾停在灯塔。',
      '短片',
    ),
  ],
  ['苏禾', picture('节气海报二十四张', 2), '立春'],
  ['陈默', whole('口播与字幕流程', '旁白与字幕', '口播')],
  ['周砚', picture('海边民宿短片', 0), '月下长镜'],
  ['林夏', picture('陶器上新详情页', 0), '细颈瓶与三颗果'],
  ['苏禾', whole('节气海报二十四张', '节气海报二十四张', '海报')],
  [
    '林夏',
    prompt(
      '只换背景，器物不动。保留标签上的字和盖沿的高光。',
      '只换背景，器物不动。保留标签上的字和盖沿的高光，影子跟着新的光源走。',
    ),
  ],
  ['周砚', picture('海边民宿短片', 2), '落日海平线'],
  ['陈默', whole('造纸人采访', '采访提纲', '采访')],
  ['林夏', whole('岭上白茶春季主视觉', '新品上架十步', '电商')],
  [
    '陈默',
    prompt(
      '口播开场',
      '十五秒以内。第一句给结论，第二句给画面，不说“大家好”。语速每分钟两百二十字。',
      '口播',
    ),
  ],
  ['周砚', picture('夜航片头', 0), '夜海'],
  ['苏禾', whole('夜航片头', '夜航片头')],
  [
    '苏禾',
    prompt(
      '水墨五层',
      '水墨层次，五层以内。近山最深，远山只剩轮廓，红日偏右上三分之一，不要飞鸟。',
    ),
  ],
  ['周砚', picture('夜航片头', 1), '深夜山脊'],
  ['林夏', whole('陶器上新详情页', '器物三视图')],
  ['陈默', whole('春季广告分镜', '广告分镜骨架', '短片')],
  ['周砚', prompt('包装底纹', '梯田的线条像等高线，浅绿到米白，接缝处能无限拼接。')],
  ['苏禾', prompt('节气字稿', '每个节气一句话，七个字以内，不押韵，不用成语。', '海报')],
]

/** Fills a library with what a small studio shares. The program publishes under the first name at the end. */
export async function createSampleLibrary(program: Program): Promise<void> {
  const folder = sharedFolder(program)
  const { canvases } = await listCanvases(program.request)
  const canvas = (title: string) => {
    const found = canvases.find(item => item.title === title)
    if (!found) throw new Error(`There is no canvas ${title}`)
    return found
  }
  for (const [author, sample, name] of shared.toReversed()) {
    await connectLibrary(program, folder, author)
    const item = await publish(program.request, await sample(canvas, program.request))
    if (name) {
      const change = { title: name, tags: [], updatedAt: item.updatedAt }
      await libraryRequest(program.request, `items/${item.id}/metadata`, change)
    }
    if (sample === film) turnIntoFilm(folder, item)
  }
}

/** Makes a film of a shared picture: no film is small enough to be kept for this. */
function turnIntoFilm(folder: string, { id }: SharedItem): void {
  const path = join(folder, 'items', `${id}.json`)
  const item = JSON.parse(readFileSync(path, 'utf8'))
  const name = item.cover.replace(/\w+$/, 'mp4')
  writeFileSync(join(folder, 'assets', name), '')
  writeFileSync(path, JSON.stringify({ ...item, kind: 'video', file: name, cover: name }))
}
