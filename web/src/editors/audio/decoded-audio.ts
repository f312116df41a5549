import { findPeaks } from '../../model/media/waveform'
import { createBudgetCache } from './budget-cache'

export interface DecodedAudio {
  buffer: AudioBuffer
  peaks: Float32Array
}

const budget = 192 * 1024 * 1024
const maxFileSize = 128 * 1024 * 1024
const timeout = 120_000

const tooLong = '音频过长，暂时无法在内置编辑器中打开'

const sampleSize = 4
const fullRate = 44_100
/** Speech can still be understood, and the server renders edits from the file itself. */
const lowestRate = 8000
/** Enough of a file to learn how many channels it has. */
const beginning = 512 * 1024

const sizeOfBuffer = ({ length, numberOfChannels }: AudioBuffer) =>
  length * numberOfChannels * sampleSize

async function fetchFile(request: typeof fetch, url: string): Promise<ArrayBuffer> {
  const answer = await request(url, { signal: AbortSignal.timeout(timeout) }).catch(() => undefined)
  if (!answer?.ok) throw new Error('音频加载失败，请重试')
  const tooLarge = new Error('音频过大，请先导入较短的音频')
  if (Number(answer.headers.get('content-length')) > maxFileSize) {
    answer.body?.cancel().catch(() => {}) // else the browser reads all of it
    throw tooLarge
  }
  const file = await answer.arrayBuffer().catch(() => {
    throw new Error('音频加载失败，请重试')
  })
  if (file.byteLength > maxFileSize) throw tooLarge
  return file
}

/** Asked of a media element, which reads no more than the head of the file; 0 when it cannot tell. */
async function durationOf(file: ArrayBuffer): Promise<number> {
  const address = URL.createObjectURL(new Blob([file]))
  const element = new Audio()
  const known = new Promise<void>(done => {
    element.onloadedmetadata = () => done()
    element.onerror = () => done()
  })
  element.preload = 'metadata'
  element.src = address
  await known
  const { duration } = element
  element.removeAttribute('src')
  element.load() // only then does the window let go of the file
  URL.revokeObjectURL(address)
  return Number.isFinite(duration) ? duration : 0
}

/** Two for files whose beginning alone cannot be decoded. */
async function channelsOf(file: ArrayBuffer): Promise<number> {
  const context = new OfflineAudioContext(1, 1, lowestRate)
  const start = await context.decodeAudioData(file.slice(0, beginning)).catch(() => undefined)
  return start?.numberOfChannels ?? 2
}

/** Long recordings are held with fewer samples a second, so that an hour and a half of speech fits into the budget. */
async function rateFor(file: ArrayBuffer): Promise<number> {
  const duration = await durationOf(file)
  const fits = (channels: number) => budget / (channels * sampleSize * duration)
  if (fits(2) >= fullRate) return fullRate
  if (fits(1) < lowestRate) throw new Error(tooLong)
  const most = fits(await channelsOf(file))
  let rate = fullRate
  while (rate > lowestRate && rate > most) rate = Math.max(lowestRate, rate / 2)
  return rate
}

async function decode(file: ArrayBuffer): Promise<AudioBuffer> {
  const rate = await rateFor(file)
  try {
    return await new OfflineAudioContext(1, 1, rate).decodeAudioData(file)
  } catch {
    throw new Error('此音频格式无法解码')
  }
}

async function load(request: typeof fetch, url: string): Promise<DecodedAudio> {
  const buffer = await decode(await fetchFile(request, url))
  if (sizeOfBuffer(buffer) > budget) throw new Error(tooLong)
  const channels = Array.from({ length: buffer.numberOfChannels }, (_, i) =>
    buffer.getChannelData(i),
  )
  return { buffer, peaks: findPeaks(channels) }
}

const caches = new WeakMap<typeof fetch, (url: string) => Promise<DecodedAudio>>()

/**
 * A sound ready to be played and drawn, decoded once for all cards and editors. Ask again before every use instead
 * of keeping the buffer, so that the memory of sounds no longer in use can be freed.
 */
export function loadDecodedAudio(request: typeof fetch, url: string): Promise<DecodedAudio> {
  let cache = caches.get(request)
  if (!cache) {
    const sizeOf = ({ buffer, peaks }: DecodedAudio) => sizeOfBuffer(buffer) + peaks.byteLength
    cache = createBudgetCache(address => load(request, address), sizeOf, budget)
    caches.set(request, cache)
  }
  return cache(url)
}
