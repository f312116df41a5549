import type { Page } from 'playwright-core'
import type { ApiConnection, ModelRoute, ServiceModel, SettingsView } from '../../src/api/settings'

export interface SentChange {
  call: string
  // biome-ignore lint/suspicious/noExplicitAny: tests read whatever was sent
  body: any
}

const connection = (
  id: string,
  name: string,
  baseUrl: string,
  apiKeyPreview: string,
  change: Partial<ApiConnection> = {},
): ApiConnection => ({
  ...{ id, name, baseUrl, apiKeyPreview, authMode: 'bearer', maxImageBytes: null },
  ...{ enabled: true, hasApiKey: true, boundModelCount: 0, ...change },
})

const model = (
  series: string,
  label: string,
  upstreamModelId: string,
  change: Partial<ServiceModel> = {},
): ServiceModel => ({
  ...{ id: upstreamModelId, kind: 'image', series, label, upstreamModelId, protocol: 'gemini' },
  ...{ builtin: true, enabled: true, resolutions: ['1K', '2K'], ...change },
})

const route = (connectionId: string, ...prices: number[]): ModelRoute => ({
  connectionId,
  imagePricesYuan: Object.fromEntries(prices.map((price, at) => [['1K', '2K', '4K'][at], price])),
})

/** Settings of somebody who has worked with the program for a while. */
export function sampleSettings(): SettingsView {
  const routes = {
    'gemini-3-pro-image': [
      { ...route('suxi', 0.24, 0.24, 0.48), upstreamModelId: 'gemini-3-pro-image' },
      route('token'),
    ],
    'gemini-3.1-flash-image': [route('suxi', 0.12, 0.18), route('token'), route('ark')],
    'gemini-2.5-flash-image': [route('suxi', 0.08)],
    'gemini-3-pro-image-4k': [route('minimax')],
    'lingshang-tin-v3': [route('token', 0.3)],
    'doubao-seedream-5': [route('ark', 0.25)],
  }
  const view: SettingsView = {
    connections: [
      connection('suxi', 'SUXI 主账号', 'https://us.suxi.invalid/v1', 'sk-7f...c21a'),
      connection('ark', '火山方舟', 'https://ark.cn-beijing.volces.com', '9c02...e7b4', {
        maxImageBytes: 10 * 1048576,
      }),
      connection('minimax', 'MiniMax 备用', 'https://api.minimaxi.com', 'eyJh...Qk3w', {
        enabled: false,
        maxImageBytes: 4.5 * 1048576,
      }),
      connection('token', 'TokenAI 中转', 'https://tokenai.invalid/v1', 'sk-a1...99fe'),
    ],
    models: [
      model('openai', 'GPT Image 2', 'gpt-image-2', { enabled: false }),
      model('nano-banana', 'Nano Banana Pro', 'gemini-3-pro-image'),
      model('nano-banana', 'Nano Banana 2', 'gemini-3.1-flash-image'),
      model('nano-banana', 'Nano Banana', 'gemini-2.5-flash-image'),
      model('nano-banana', 'Nano Banana Pro 4K', 'gemini-3-pro-image-4k', { enabled: false }),
      model('nano-banana', 'Nano Banana Lite', 'gemini-3-flash-image-lite', { enabled: false }),
      model('nano-banana', '茶罐专用微调', 'lingshang-tin-v3', { builtin: false }),
      model('seedream', 'Seedream 5', 'doubao-seedream-5'),
      model('minimax-h3', 'MiniMax H3', 'MiniMax-H3', { kind: 'video', enabled: false }),
      model('gpt', 'GPT-5.2', 'gpt-5.2', { kind: 'chat', enabled: false }),
    ],
    routes,
    series: [
      { id: 'openai', kind: 'image', label: 'Image2 系列', defaultProtocol: 'images' },
      { id: 'nano-banana', kind: 'image', label: 'Nano Banana', defaultProtocol: 'gemini' },
      { id: 'seedream', kind: 'image', label: 'Seedream', defaultProtocol: 'gemini' },
      { id: 'other', kind: 'image', label: '其他', defaultProtocol: 'images', hideWhenEmpty: true },
      { id: 'minimax-h3', kind: 'video', label: 'MiniMax H3', defaultProtocol: 'h3' },
      { id: 'minimax-speech', kind: 'audio', label: 'Speech 2.8', defaultProtocol: 't2a' },
      { id: 'gpt', kind: 'chat', label: 'GPT', defaultProtocol: 'responses' },
    ],
    protocols: {
      image: [
        { id: 'images', label: 'OpenAI 图像' },
        { id: 'gemini', label: 'Gemini 图像' },
      ],
      video: [{ id: 'h3', label: 'MiniMax H3' }],
      audio: [
        { id: 't2a', label: 'MiniMax 语音合成' },
        { id: 'audio-transcriptions', label: 'OpenAI 语音转写' },
      ],
      chat: [{ id: 'responses', label: 'OpenAI 对话' }],
    },
  }
  for (const entry of view.connections) {
    const bound = Object.values(view.routes).filter(list =>
      list.some(({ connectionId }) => connectionId === entry.id),
    )
    entry.boundModelCount = bound.length
  }
  return view
}

/**
 * Plays the settings API for a page: changes of connections and models take effect, other calls only answer.
 * `answer` may answer a call in another way.
 */
export async function playSettings(
  page: Page,
  view = sampleSettings(),
  answer: (change: SentChange) => object | undefined = () => undefined,
): Promise<SentChange[]> {
  const sent: SentChange[] = []
  await page.route(
    url => url.pathname.startsWith('/api/'),
    async handled => {
      const request = handled.request()
      const path = decodeURIComponent(new URL(request.url()).pathname).replace('/api/admin/v2', '')
      const body = request.postDataJSON()
      const change = { call: `${request.method()} ${path}`, body }
      if (request.method() !== 'GET') sent.push(change)
      const special = answer(change)
      if (special) {
        return handled.fulfill({ status: 'error' in special ? 400 : 200, json: special })
      }
      if (path === '/settings') return handled.fulfill({ json: view })
      return handled.fulfill({ json: { ...apply(view, change), settings: view } })
    },
  )
  return sent
}

function apply(view: SettingsView, { call, body }: SentChange): object {
  const [method, , kind, id] = call.split(/[ /]/)
  if (call === 'PUT /connections/order') {
    view.connections.sort((one, other) => body.ids.indexOf(one.id) - body.ids.indexOf(other.id))
  } else if (call === 'POST /connections') {
    const { apiKey: _, ...rest } = body
    view.connections.push({ ...connection('new', '', '', 'sk-n...ew00'), ...rest })
    return { id: 'new' }
  } else if (method === 'PATCH' && kind === 'connections') {
    Object.assign(view.connections.find(entry => entry.id === id) ?? {}, body)
  } else if (method === 'DELETE' && kind === 'connections') {
    view.connections = view.connections.filter(entry => entry.id !== id)
  } else if (method === 'PATCH' && kind === 'models') {
    const { routes, ...rest } = body
    if (routes) view.routes[id] = routes
    Object.assign(view.models.find(entry => entry.id === id) ?? {}, rest)
  } else if (call === 'POST /models') {
    const { routes, ...rest } = body
    view.models.push({ ...rest, id: rest.upstreamModelId })
    view.routes[rest.upstreamModelId] = routes
  }
  return {}
}
