import { copyFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { listHistory } from '../../src/api/history'
import { newId } from '../../src/model/new-id'
import type { Program } from './program'

const hour = 3_600_000
const day = 24 * hour
/** The statistics count by the calendar of this zone. */
const zone = 8 * hour

/** How often each day of the month was worked; the last one is today. */
const callsByDay = [
  ...[9, 14, 22, 3, 0, 16, 19, 27, 24, 12, 0, 4, 18, 31, 38],
  ...[29, 21, 6, 0, 13, 17, 25, 34, 11, 2, 0, 15, 20, 28, 12],
]

const models = [
  { id: 'gemini-3-pro-image', name: 'Nano Banana Pro', price: 0.24, below: 41 },
  { id: 'gpt-image-2', name: 'GPT Image 2', price: 0.185, below: 70 },
  { id: 'doubao-seedream-4.5', name: 'Seedream 4.5', price: 0.2, below: 87 },
  { id: 'gemini-3.1-flash-image', name: 'Nano Banana 2', price: 0.12, below: 94 },
  { id: 'flux-2-pro', name: 'Flux 2 Pro', price: null, below: 97 },
  { id: 'qwen-image-3.0', name: 'Qwen-Image 3.0', price: 0.08, below: 100 },
]

const works = [
  {
    prompt: '保留茶罐与标签，换成灰绿色的墙和台面。左侧来光，墙上落一片竹影。',
    picture: 'tin3w',
    width: 1200,
    height: 800,
  },
  { prompt: '晨雾里的远山，一轮红日，留白三分之一', picture: 'mount1', width: 1200, height: 675 },
  { prompt: '茶园航拍，梯田的线条像等高线', picture: 'terr1', width: 960, height: 720 },
  { prompt: '藏青色背景，黄色茶罐，侧光', picture: 'tin1', width: 800, height: 1000 },
  { prompt: '浅蓝墙面，黄球与白色圆台', picture: 'arch2', width: 720, height: 900 },
  { prompt: '夜海，月光落在水面上', picture: 'sea2', width: 1200, height: 675 },
  { prompt: '紫色暮色里的层山，适合竖版海报', picture: 'mount3', width: 800, height: 1000 },
  { prompt: '日落前的海平线，暖光，无人', picture: 'sea1', width: 1200, height: 675 },
  { prompt: '陶瓶与两只球，青灰色背景', picture: 'vase2', width: 720, height: 900 },
  { prompt: '深夜的山脊，只留一点月光', picture: 'mount4', width: 960, height: 720 },
]

const statuses: Record<number, string> = { 1: 'partial', 5: 'failed', 23: 'pending-download' }

/** The same numbers for every run. */
function dice() {
  let state = 7
  return (sides: number) => {
    state = (state * 48_271) % 2_147_483_647
    return state % sides
  }
}

/** When the calls of a month were made, the newest first. */
function callTimes(now: number): Date[] {
  const midnight = Math.floor((now + zone) / day) * day - zone
  const times = callsByDay.flatMap((calls, index) => {
    const start = midnight - (callsByDay.length - 1 - index) * day
    // Today has no evening yet.
    const [from, to] = start === midnight ? [start, now] : [start + 9 * hour, start + 19 * hour]
    return Array.from({ length: calls }, (_, call) => from + ((call + 0.5) / calls) * (to - from))
  })
  return times.map(time => new Date(time)).reverse()
}

/**
 * Puts a month of works and calls into the data of a program, as its user would have left them. One record is
 * damaged.
 */
export async function createSampleHistory({ request, dataRoot }: Program): Promise<void> {
  await listHistory(request, 0, AbortSignal.timeout(10_000)) // makes the user
  const dataFile = join(dataRoot, 'app-data.json')
  const data = JSON.parse(readFileSync(dataFile, 'utf8'))
  const userId = data.users[0].id
  mkdirSync(join(dataRoot, 'generated'), { recursive: true })
  for (const { picture } of works) {
    const source = join(import.meta.dirname, `../pictures/${picture}.jpg`)
    copyFileSync(source, join(dataRoot, `generated/${picture}.jpg`))
  }

  const roll = dice()
  const put = (folder: string, time: Date, id: string, record: object) => {
    const path = join(dataRoot, folder, new Date(time.getTime() + zone).toISOString().slice(0, 10))
    mkdirSync(path, { recursive: true })
    writeFileSync(join(path, `${id}.json`), JSON.stringify({ id, userId, ...record }))
  }
  for (const [index, time] of callTimes(Date.now()).entries()) {
    const id = newId()
    const startedAt = time.toISOString()
    const percent = roll(100)
    const model = models.find(({ below }) => percent < below) ?? models[0]
    const about = { modelId: model.id, modelName: model.name, startedAt }
    const status = statuses[index % 40] ?? 'success'
    put('call-logs', time, id, {
      ...{ ...about, generationId: id, mediaKind: 'image', status, errors: [], attempts: [] },
      estimatedCostYuan: status === 'failed' ? null : model.price,
    })
    if (status !== 'pending-download') {
      const { prompt, picture, width, height } = works[index % works.length]
      const times = { createdAt: startedAt, submittedAt: startedAt, completedAt: startedAt }
      data.generations.push({
        ...{ id, userId, prompt, status, quantity: 1, resolution: '2K', aspectRatio: 'auto' },
        ...{ modelId: model.id, modelName: model.name, ...times },
      })
      const file = { generationId: id, filePath: `generated/${picture}.jpg`, width, height }
      const kinds = [...(index % 3 ? ['input'] : []), ...(status === 'failed' ? [] : ['output'])]
      for (const kind of kinds) {
        const record = { kind, sortOrder: 0, mimeType: 'image/jpeg', createdAt: startedAt }
        data.assets.push({ id: newId(), ...file, ...record })
      }
    }
    if (index % 2) continue
    const inputTokens = 2000 + roll(16_000)
    const outputTokens = 300 + roll(2000)
    put('token-usage', time, newId(), {
      ...about,
      modelId: index % 3 ? 'gpt-5.2' : 'gemini-3-pro',
      modelName: index % 3 ? 'GPT-5.2' : 'Gemini 3 Pro',
      durationMs: 4000,
      ...{ inputTokens, outputTokens, cachedInputTokens: roll(inputTokens) },
      totalTokens: inputTokens + outputTokens,
    })
  }
  put('call-logs', new Date(), newId(), { status: 'damaged' })
  writeFileSync(dataFile, JSON.stringify(data))
}
