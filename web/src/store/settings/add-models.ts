import {
  type ApiConnection,
  type GatewayModels,
  type ServiceKind,
  type ServiceModel,
  type SettingsView,
  settingsPath,
} from '../../api/settings'
import { classifyImageSeries } from '../../model/models/series'
import { cutText } from '../../model/text'
import { namedKind } from './model-names'
import { withRouteField } from './routes'
import type { Settings } from './settings'
import { namedService, protocolsOf } from './sound'

const sameName = (one: string, other: string) => one.toLowerCase() === other.toLowerCase()

const otherSeries: Readonly<Record<ServiceKind, string>> = {
  image: 'other',
  video: 'video-other',
  chat: 'chat-other',
  audio: 'minimax-speech',
}

/** By a part of the name. */
const seriesByName: Partial<Record<ServiceKind, [part: string, series: string][]>> = {
  image: [
    ['wan', 'wan'],
    ['qwen', 'qwen'],
    ['dall-e', 'openai'],
  ],
  chat: [
    ['deepseek', 'deepseek'],
    ['gpt', 'gpt'],
  ],
}

function namedSeries(kind: ServiceKind, upstreamId: string): string {
  const name = upstreamId.toLowerCase()
  const named = seriesByName[kind]?.find(([part]) => name.includes(part))?.[1]
  return named ?? (kind === 'image' ? classifyImageSeries({ id: upstreamId }) : otherSeries[kind])
}

/** Where relays sell models of a series in another way than their maker does, by how the names begin there. */
const protocolByName: readonly [start: string, protocol: string][] = [
  ['nano-banana', 'openai-v1-images-generations'],
]

/** What kind and series a model of a gateway belongs to, judged by what is known and then by its name. */
export function placeOf(
  upstreamId: string,
  known: ServiceModel[],
  videoSeries: Record<string, string>,
): { kind: ServiceKind; series: string; existing?: ServiceModel } {
  const namedVideo = Object.hasOwn(videoSeries, upstreamId) ? videoSeries[upstreamId] : undefined
  const named = namedVideo ? 'video' : namedKind(upstreamId)
  // Among pictures also stand models whose names told nothing when they were added. These stay there.
  const existing =
    known.find(({ kind }) => kind !== 'image') ??
    known.find(({ kind }) => kind === (named ?? 'image'))
  if (existing) return { kind: existing.kind, series: existing.series, existing }
  if (!named) return { kind: 'image', series: otherSeries.image }
  return { kind: named, series: namedVideo ?? namedSeries(named, upstreamId) }
}

const untoldLength = '默认'

/** Of series without built-in models. */
const lengthsBySeries: Readonly<Record<string, string[]>> = { 'video-sora': ['4s', '8s', '12s'] }

/** The lengths that a new film of a series can have: those of all its built-in models. */
export function filmLengths({ models }: SettingsView, series: string): string[] {
  const lists = models
    .filter(model => model.builtin && model.kind === 'video' && model.series === series)
    .map(({ resolutions }) => resolutions.filter(length => /^\d+s$/.test(length)))
    .filter(lengths => lengths.length > 0)
  const shared = lists[0]?.filter(length => lists.every(lengths => lengths.includes(length)))
  return shared?.length ? shared : (lengthsBySeries[series] ?? [untoldLength])
}

/** Names of services may be longer. */
const longestLabel = 120

function newResolutions(view: SettingsView, kind: ServiceKind, series: string): string[] {
  if (kind === 'chat' || kind === 'audio') return []
  return kind === 'video' ? filmLengths(view, series) : ['1K', '2K', '4K']
}

/** What makes the model usable over the connection; null when it already is. */
function changeFor(
  view: SettingsView,
  connectionId: string,
  upstreamModelId: string,
  chosen: readonly string[],
  videoSeries: GatewayModels['videoSeries'],
) {
  const known = view.models.filter(model => sameName(model.upstreamModelId, upstreamModelId))
  const { kind, series: wanted, existing } = placeOf(upstreamModelId, known, videoSeries)
  const series = [wanted, otherSeries[kind]]
    .map(id => view.series.find(entry => entry.id === id && entry.kind === kind))
    .find(Boolean)
  if (!series) throw new Error('找不到可用的模型系列，请在「模型」中手动添加')
  const service = kind === 'audio' ? namedService(upstreamModelId) : undefined
  const usual = service === 'transcription' ? protocolsOf(view, kind, service)[0]?.id : undefined
  const resold = protocolByName.find(([start]) => upstreamModelId.toLowerCase().startsWith(start))
  const protocol = existing?.protocol ?? usual ?? resold?.[1] ?? series.defaultProtocol
  const route = { connectionId, upstreamModelId, protocol }
  const resolutions = newResolutions(view, kind, series.id)
  // How films of no known series are ordered has to be confirmed first, and what nobody can order stays off.
  const isReady =
    kind === 'video' ? series.id !== otherSeries.video : namedKind(upstreamModelId) !== undefined
  if (!existing) {
    return {
      kind,
      series: series.id,
      label: cutText(upstreamModelId, longestLabel),
      protocol,
      upstreamModelId,
      resolutions,
      ...(service && { extra: { serviceKind: service } }),
      routes: [route],
      enabled: isReady,
    }
  }
  const isUntold = !existing.builtin && existing.resolutions.join() === untoldLength
  const mended = isUntold && resolutions.join() !== untoldLength && { resolutions }
  const routes = view.routes[existing.id] ?? []
  const bound = routes.find(other => other.connectionId === connectionId)
  if (bound) {
    // Another service may stand there by now, and write the name otherwise. Some list a model in two ways.
    const { upstreamModelId: told = existing.upstreamModelId } = bound
    const isOther = sameName(told, upstreamModelId) && !chosen.includes(told)
    const renamed = isOther && {
      routes: withRouteField(routes, connectionId, 'upstreamModelId', upstreamModelId),
    }
    return mended || renamed ? { id: existing.id, ...mended, ...renamed } : null
  }
  // Whoever switched off a model that had a way to a service wants it off.
  const enabled = isReady && routes.length === 0
  return { id: existing.id, ...mended, routes: [...routes, route], ...(enabled && { enabled }) }
}

/** What came of the chosen models. */
export interface AddedModels {
  /** How many are new to the connection. */
  added: number
  /** How many others got the lengths that they lacked. */
  mended: number
  refused: { name: string; error: string }[]
}

/** Turns chosen models of a gateway into models of the program. One that cannot be added stops none of the others. */
export async function addModels(
  settings: Settings,
  { id }: ApiConnection,
  chosen: string[],
  videoSeries: GatewayModels['videoSeries'],
): Promise<AddedModels> {
  const view = await settings.load()
  const changes = chosen
    .filter((name, place) => chosen.findIndex(other => sameName(other, name)) === place)
    .flatMap(name => {
      const model = changeFor(view, id, name, chosen, videoSeries)
      return model ? [{ name, model }] : []
    })
  if (changes.length === 0) return { added: 0, mended: 0, refused: [] }
  const { refused = [] } = await settings.change<{ refused?: { index: number; error: string }[] }>(
    'POST',
    settingsPath.saveModels,
    { models: changes.map(({ model }) => model) },
    '添加模型失败',
  )
  const saved = changes.filter((_, at) => !refused.some(({ index }) => index === at))
  const added = saved.filter(({ model }) => 'routes' in model).length
  return {
    added,
    mended: saved.length - added,
    refused: refused.map(({ index, error }) => ({ name: changes[index].name, error })),
  }
}
