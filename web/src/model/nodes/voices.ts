import type { Dataflow, DataflowNode } from '../types'
import { dataText } from './node-data'

export interface Voice {
  id: string
  name: string
  /** Comes with the speech service, or was made by the user. */
  type: 'system' | 'custom'
}

export const defaultVoiceId = 'Chinese (Mandarin)_Warm_Bestie'

export const systemVoices: readonly Voice[] = [
  [defaultVoiceId, '温暖闺蜜'],
  ['Chinese (Mandarin)_Reliable_Executive', '沉稳高管'],
  ['Chinese (Mandarin)_News_Anchor', '新闻女声'],
  ['Chinese (Mandarin)_Mature_Woman', '傲娇御姐'],
  ['Chinese (Mandarin)_Unrestrained_Young_Man', '不羁青年'],
  ['Chinese (Mandarin)_Gentleman', '温润男声'],
  ['Chinese (Mandarin)_Male_Announcer', '播报男声'],
  ['Chinese (Mandarin)_Sweet_Lady', '甜美女声'],
  ['Chinese (Mandarin)_Southern_Young_Man', '南方小哥'],
  ['male-qn-qingse', '青涩青年'],
  ['male-qn-jingying', '精英青年'],
  ['male-qn-badao', '霸道青年'],
  ['male-qn-daxuesheng', '青年大学生'],
  ['female-shaonv', '少女'],
  ['female-yujie', '御姐'],
  ['female-chengshu', '成熟女性'],
  ['female-tianmei', '甜美女性'],
].map(([id, name]) => ({ id, name, type: 'system' }))

/** The voice that a speech node remembers, under its id where it has no name. */
function voiceOf(node: DataflowNode): Voice | undefined {
  const id = dataText(node, 'voiceId')
  if (!id) return undefined
  const type = dataText(node, 'voiceType') === 'system' ? 'system' : 'custom'
  return { id, name: dataText(node, 'voiceName') || id, type }
}

/** The voice in which a speech node reads, as its card shows it. */
export const voiceName = (node: DataflowNode): string => (voiceOf(node) ?? systemVoices[0]).name

/** Voices as the service lists them, with the names their user gave them, which the service does not know. */
export function withKnownNames(listed: readonly Voice[], known: readonly Voice[]): Voice[] {
  const names = new Map(known.map(({ id, name }) => [id, name]))
  return listed.map(voice =>
    voice.name && voice.name !== voice.id
      ? voice
      : { ...voice, name: names.get(voice.id) ?? voice.name },
  )
}

/** All voices a node may choose: built in, listed by the service, and in use on the canvas. */
export function offeredVoices(
  graph: Dataflow,
  node: DataflowNode,
  listed: readonly Voice[],
): Voice[] {
  const voices = new Map(systemVoices.map(voice => [voice.id, voice]))
  const others = graph.nodes.filter(({ id, kind }) => kind === 'ai-tts' && id !== node.id)
  for (const voice of [...listed, ...others.map(voiceOf)]) {
    if (!voice) continue
    const isTaken = voice.type === 'custom' && voices.get(voice.id)?.type === 'system'
    if (!isTaken) voices.set(voice.id, voice)
  }
  const own = voiceOf(node)
  if (own && !voices.has(own.id)) voices.set(own.id, own)
  return [...voices.values()]
}
