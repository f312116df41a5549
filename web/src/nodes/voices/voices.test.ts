import { expect, test } from 'vitest'
import { checkSample } from '../../editors/voice/sample'
import {
  defaultVoiceId,
  offeredVoices,
  systemVoices,
  type Voice,
  withKnownNames,
} from '../../model/nodes/voices'
import { graphOf, node } from '../../model/sample-graph'

test('voices of the service and of other nodes join the built-in ones', () => {
  const speaker = (id: string, data: Record<string, string>) => node(id, 'ai-tts', { data })
  const own = speaker('n', { voiceId: 'typed' })
  const graph = graphOf([
    own,
    speaker('a', { voiceId: 'mine', voiceName: '我的音色', voiceType: 'custom' }),
    speaker('b', { voiceId: defaultVoiceId, voiceName: '冒名', voiceType: 'custom' }),
  ])
  const listed: Voice[] = [{ id: 'male-qn-badao', name: '新名字', type: 'system' }]
  const voices = offeredVoices(graph, own, listed)
  const nameOf = (id: string) => voices.find(voice => voice.id === id)?.name
  expect(voices).toHaveLength(systemVoices.length + 2)
  expect(nameOf('male-qn-badao')).toBe('新名字')
  expect(nameOf(defaultVoiceId), 'a custom voice takes no system voice away').toBe('温暖闺蜜')
  expect(nameOf('mine')).toBe('我的音色')
  expect(voices.at(-1)).toEqual({ id: 'typed', name: 'typed', type: 'custom' })
})

test('a voice made here keeps its name when the service lists it by its id', () => {
  const custom = (id: string, name: string): Voice => ({ id, name, type: 'custom' })
  const listed = [custom('a', 'a'), custom('b', ''), custom('c', '服务里的名字'), custom('d', 'd')]
  const known = [custom('a', '我的音色'), custom('b', '旁白'), custom('c', '旧名字')]
  expect(withKnownNames(listed, known).map(({ name }) => name)).toEqual([
    '我的音色',
    '旁白',
    '服务里的名字',
    'd',
  ])
})

const file = (name: string, size = 1) => new File([new Uint8Array(size)], name)

test.each<[string, File | undefined, number]>([
  ['请选择音频样本', undefined, 25],
  ['音频样本仅支持 MP3、M4A 或 WAV', file('a.ogg'), 25],
  ['音频样本需大于 0 且不超过 20 MB', file('a.wav', 21_000_000), 25],
  ['音频样本需为 10 秒到 5 分钟', file('a.MP3'), 9],
  ['音频样本需为 10 秒到 5 分钟', file('a.mp3'), Number.POSITIVE_INFINITY],
])('%s', async (message, sample, duration) => {
  let reads = 0
  const read = async () => {
    reads += 1
    return duration
  }
  await expect(checkSample(sample, read)).rejects.toThrow(message)
  expect(reads, 'nothing is read that is refused anyway').toBe(message.includes('分钟') ? 1 : 0)
})
