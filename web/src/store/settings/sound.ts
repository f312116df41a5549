import type { Protocol, ServiceKind, ServiceModel, SettingsView } from '../../api/settings'

/** What a sound model does: each has a service of its own. */
export type SoundService = 'speech' | 'transcription'

export const soundServices: readonly { value: SoundService; label: string }[] = [
  { value: 'speech', label: '语音合成' },
  { value: 'transcription', label: '语音转写' },
]

export const serviceOf = ({ extra }: Pick<ServiceModel, 'extra'>): SoundService =>
  extra?.serviceKind === 'transcription' ? 'transcription' : 'speech'

const writesDown =
  /whisper|transcri|paraformer|sensevoice|scribe|speech[-_]to[-_]text|(?:^|[-_])(?:asr|stt)(?:[-_]|$)/i
const speaks = /speech|audio|voice|tts|eleven|(?:^|[-_])t2a(?:[-_]|$)/i

/** What a model of a gateway does, going by its name; undefined when it has nothing to do with sound. */
export function namedService(upstreamId: string): SoundService | undefined {
  const name = upstreamId.split('/').at(-1) ?? ''
  if (writesDown.test(name)) return 'transcription'
  return speaks.test(name) ? 'speech' : undefined
}

/** How a model may be called. Protocols for writing down are told by their names. */
export function protocolsOf(
  { protocols }: SettingsView,
  kind: ServiceKind,
  service: SoundService = 'speech',
): Protocol[] {
  const ofKind = protocols[kind] ?? []
  if (kind !== 'audio') return ofKind
  const fitting = ofKind.filter(({ id }) => writesDown.test(id) === (service === 'transcription'))
  return fitting.length > 0 ? fitting : ofKind
}
