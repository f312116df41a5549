import presetList from '@models/presets.json'
import relay from '@models/relay.json'
import type { ApiConnection, AuthMode, ServiceKind } from '../../api/settings'

export interface ProviderPreset {
  name: string
  baseUrl: string
  /** Where the provider hands out its keys. */
  keyPage: string
}

export const presets: readonly ProviderPreset[] = presetList

/** The addresses of some providers are unknown; whoever adds them types their own. */
export const hasAddress = ({ baseUrl }: ProviderPreset): boolean =>
  !new URL(baseUrl).hostname.endsWith('.invalid')

/** The address by which connections belong together: both hosts of the relay are one gateway. */
export function gatewayOf(baseUrl: string): string {
  const address = withoutEnding(baseUrl)
  return address === relay.mainEndpoint ? relay.regionalEndpoint : address
}

const withoutEnding = (address: string) => address.trim().replace(/\/+$/, '').replace(/\/v1$/, '')

/** Whether a key may go along from one address to the other: it may where only the path was mended. */
export const shareKeys = (one: string, other: string): boolean =>
  gatewayOf(one) === gatewayOf(other) ||
  (URL.canParse(one) && URL.canParse(other) && new URL(one).origin === new URL(other).origin)

export const relayGateway = gatewayOf(relay.mainEndpoint)

export const presetOf = (baseUrl: string): ProviderPreset | undefined =>
  presets.find(preset => gatewayOf(preset.baseUrl) === gatewayOf(baseUrl))

export const withoutScheme = (address: string): string => address.replace(/^https?:\/\//i, '')

/** An absolute http or https address with nothing in it that a gateway has no use for, but for a "#" at its end. */
export function isGatewayAddress(text: string): boolean {
  const address = text.trim().replace(/#$/, '')
  if (!/^https?:\/\/[^/]/i.test(address) || /[?#\s]/.test(address) || !URL.canParse(address)) {
    return false
  }
  const { username, password } = new URL(address)
  return !username && !password
}

export interface Provider {
  gateway: string
  name: string
  preset?: ProviderPreset
  connections: ApiConnection[]
}

/** The connections by gateway, in the order in which the gateways first appear. */
export function providersOf(connections: ApiConnection[]): Provider[] {
  const providers = new Map<string, Provider>()
  for (const connection of connections) {
    const gateway = gatewayOf(connection.baseUrl)
    const known = providers.get(gateway)
    if (known) {
      known.connections.push(connection)
      continue
    }
    const preset = presetOf(gateway)
    const name = preset?.name ?? connection.name
    providers.set(gateway, { gateway, name, preset, connections: [connection] })
  }
  return [...providers.values()]
}

export const isUsable = ({ enabled, hasApiKey }: ApiConnection): boolean => enabled && hasApiKey

/** What stands in the place of a key. */
export const keyText = ({ hasApiKey, apiKeyPreview, isKeyLocked }: ApiConnection): string =>
  hasApiKey ? apiKeyPreview || '••••••••' : isKeyLocked ? '来自另一台电脑' : '未填写密钥'

/** What to do about keys that only another computer can open. */
export const lockedKeyNote =
  '密钥来自另一台电脑，请复制那里的 protection.key，或重新填写（会替换那里的密钥）'

export const authModes: readonly { value: AuthMode; label: string }[] = [
  { value: 'bearer', label: 'Bearer Token' },
  { value: 'x-goog-api-key', label: 'x-goog-api-key' },
  { value: 'bearer-and-x-goog-api-key', label: 'Bearer + x-goog-api-key' },
  { value: 'api-key', label: 'api-key 请求头' },
  { value: 'x-api-key', label: 'x-api-key 请求头' },
  { value: 'custom-header', label: '自定义请求头' },
]

const plainModes: readonly AuthMode[] = ['bearer', 'api-key', 'x-api-key', 'custom-header']

/** Whether a connection can carry the calls of a kind of model. */
export function suitsKind({ baseUrl, authMode }: ApiConnection, kind: ServiceKind): boolean {
  if (kind === 'image' || kind === 'video') return true
  return plainModes.includes(authMode) && (kind === 'chat' || baseUrl.startsWith('https://'))
}

/** Why it cannot; empty where it can. */
export function misfitOf(connection: ApiConnection, kind: ServiceKind, usual: string): string {
  if (suitsKind(connection, kind)) return ''
  const lacksHttps = kind === 'audio' && !connection.baseUrl.startsWith('https://')
  return lacksHttps ? '须用 https:// 地址' : usual
}

export const kindLabels: Readonly<Record<ServiceKind, string>> = {
  image: '图片模型',
  video: '视频模型',
  audio: '声音模型',
  chat: '对话模型',
}
