import {
  type ApiConnection,
  type GatewayModels,
  type ServiceKind,
  type ServiceModel,
  type SettingsView,
  settingsPath,
} from '../../api/settings'
import { classifyImageSeries } from '../../model/models/series'
import type { Settings } from './settings'
import { namedService, protocolsOf } from './sound'

const sameName = (one: string, other: string) => one.toLowerCase() === other.toLowerCase()

/** "gpt-5.2-mini" talks; "gpt-image-1" does not. */
function isChatName(upstreamId: string): boolean {
  const name = upstreamId.toLowerCase().split('/').at(-1) ?? ''
  return (
    /^gpt-\d+(?:\.\d+)?o?(?:[-_:]|$)/.test(name) && !/image|video|realtime|embedding/.test(name)
  )
}

const imageSeriesByName = [
  ['wan', 'wan'],
  ['qwen', 'qwen'],
  ['dall-e', 'openai'],
] as const

/** What kind and series a model of a gateway belongs to, judged by what is known and then by its name. */
export function placeOf(
  upstreamId: string,
  known: ServiceModel[],
  videoSeries: Record<string, string>,
): { kind: ServiceKind; series: string } {
  const isKnown = (kind: ServiceKind) => known.some(model => model.kind === kind)
  const namedVideo = Object.hasOwn(videoSeries, upstreamId) ? videoSeries[upstreamId] : undefined
  const kind = isKnown('chat')
    ? 'chat'
    : namedVideo || isKnown('video')
      ? 'video'
      : isKnown('audio') || namedService(upstreamId)
        ? 'audio'
        : isChatName(upstreamId)
          ? 'chat'
          : 'image'
  const existing = known.find(model => model.kind === kind)
  if (existing) return { kind, series: existing.series }
  if (kind === 'chat') return { kind, series: 'gpt' }
  if (kind === 'video') return { kind, series: namedVideo ?? '' }
  if (kind === 'audio') return { kind, series: otherSeries.audio }
  const lower = upstreamId.toLowerCase()
  const named = imageSeriesByName.find(([part]) => lower.includes(part))?.[1]
  return { kind, series: named ?? classifyImageSeries({ id: upstreamId }) }
}

const otherSeries: Readonly<Record<ServiceKind, string>> = {
  image: 'other',
  video: 'video-other',
  chat: 'chat-other',
  audio: 'minimax-speech',
}

const newResolutions = (kind: ServiceKind): string[] => {
  if (kind === 'chat' || kind === 'audio') return []
  return kind === 'video' ? ['默认'] : ['1K', '2K', '4K']
}

/** What makes the model usable over the connection; null when it already is. */
function changeFor(
  view: SettingsView,
  connectionId: string,
  upstreamModelId: string,
  videoSeries: GatewayModels['videoSeries'],
) {
  const known = view.models.filter(model => sameName(model.upstreamModelId, upstreamModelId))
  const { kind, series: wanted } = placeOf(upstreamModelId, known, videoSeries)
  const series = [wanted, otherSeries[kind]]
    .map(id => view.series.find(entry => entry.id === id && entry.kind === kind))
    .find(Boolean)
  if (!series) throw new Error('找不到可用的模型系列，请在模型与服务页手动添加')
  const existing = known.find(model => model.kind === kind)
  const service = kind === 'audio' ? namedService(upstreamModelId) : undefined
  const usual = service === 'transcription' ? protocolsOf(view, kind, service)[0]?.id : undefined
  const protocol = existing?.protocol ?? usual ?? series.defaultProtocol
  const route = { connectionId, upstreamModelId, protocol }
  // How a film is ordered has to be confirmed first.
  const isReady = kind !== 'video'
  if (!existing) {
    return {
      kind,
      series: series.id,
      label: upstreamModelId,
      protocol,
      upstreamModelId,
      resolutions: newResolutions(kind),
      ...(service && { extra: { serviceKind: service } }),
      routes: [route],
      enabled: isReady,
    }
  }
  const routes = view.routes[existing.id] ?? []
  if (routes.some(other => other.connectionId === connectionId)) return null
  // Whoever switched off a model that had a way to a service wants it off.
  const enabled = isReady && routes.length === 0
  return { id: existing.id, routes: [...routes, route], ...(enabled && { enabled }) }
}

/** Turns chosen models of a gateway into models of the program. Answers how many were new to the connection. */
export async function addModels(
  settings: Settings,
  { id }: ApiConnection,
  chosen: string[],
  videoSeries: GatewayModels['videoSeries'],
): Promise<number> {
  const view = await settings.load()
  const models = chosen
    .filter((name, place) => chosen.findIndex(other => sameName(other, name)) === place)
    .map(name => changeFor(view, id, name, videoSeries))
    .filter(change => change !== null)
  if (models.length > 0) {
    await settings.change('POST', settingsPath.saveModels, { models }, '添加模型失败')
  }
  return models.length
}
