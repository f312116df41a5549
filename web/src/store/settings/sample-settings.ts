import type { ApiConnection, ServiceModel, SettingsView } from '../../api/settings'

/** Small settings for tests. */
export const connection = (id: string, change: Partial<ApiConnection> = {}): ApiConnection => ({
  id,
  name: id.toUpperCase(),
  baseUrl: `https://${id}.test`,
  enabled: true,
  hasApiKey: true,
  apiKeyPreview: 'sk-1...2345',
  authMode: 'bearer',
  boundModelCount: 0,
  ...change,
})

export const model = (id: string, change: Partial<ServiceModel> = {}): ServiceModel => ({
  id,
  kind: 'image',
  series: 'openai',
  label: id,
  upstreamModelId: id,
  protocol: 'p',
  builtin: true,
  enabled: false,
  resolutions: [],
  ...change,
})

export const settingsView = (change: Partial<SettingsView> = {}): SettingsView => ({
  connections: [],
  models: [],
  routes: {},
  series: [
    { id: 'openai', kind: 'image', label: 'Image2', defaultProtocol: 'p' },
    { id: 'other', kind: 'image', label: '其他', defaultProtocol: 'p', hideWhenEmpty: true },
    { id: 'gpt', kind: 'chat', label: 'GPT', defaultProtocol: 'c' },
    { id: 'chat-other', kind: 'chat', label: '其他', defaultProtocol: 'c' },
    { id: 'video-veo', kind: 'video', label: 'Veo', defaultProtocol: 'v' },
    { id: 'video-sora', kind: 'video', label: 'Sora', defaultProtocol: 'v' },
    { id: 'video-other', kind: 'video', label: '其他', defaultProtocol: 'v' },
    { id: 'minimax-speech', kind: 'audio', label: 'Speech', defaultProtocol: 's' },
  ],
  protocols: {},
  ...change,
})
