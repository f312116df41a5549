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
/** At the lowest speech can still be understood, and the server renders edits from the file itself. */
const rates = [44_100, 22_050, 11_025, 8000, 6000]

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

/** Long recordings are held with fewer samples a second, so that two hours of speech fit into the budget. */
async function rateFor(file: ArrayBuffer): Promise<number> {
  const most = budget / (sampleSize * (await durationOf(file)))
  const rate = rates.find(candidate => candidate <= most)
  if (!rate) throw new Error(tooLong)
  return rate
}

/** What is too long for two channels becomes mono. */
function mixDown(buffer: AudioBuffer): AudioBuffer {
  const { length, sampleRate, numberOfChannels } = buffer
  const mixed = new AudioBuffer({ length, sampleRate })
  const samples = mixed.getChannelData(0)
  for (let channel = 0; channel < numberOfChannels; channel++) {
    const part = buffer.getChannelData(channel)
    for (let i = 0; i < length; i++) samples[i] += part[i] / numberOfChannels
  }
  return mixed
}

async function decode(file: ArrayBuffer): Promise<AudioBuffer> {
  const rate = await rateFor(file)
  try {
    const buffer = await new OfflineAudioContext(1, 1, rate).decodeAudioData(file)
    return sizeOfBuffer(buffer) > budget ? mixDown(buffer) : buffer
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
