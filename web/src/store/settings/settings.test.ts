import catalog from '@models/catalog.json'
import { describe, expect, test } from 'vitest'
import type { ServiceModel, SettingsView } from '../../api/settings'
import { scriptedFetch } from '../scripted-fetch'
import { addModels, placeOf } from './add-models'
import { bodyOf, draftOf, emptyDraft, faultOf, withAddress } from './connection-form'
import { gatewayOf, isGatewayAddress, presets, relayGateway } from './gateways'
import { matchModels, suggestedSources } from './match-models'
import { namedKind } from './model-names'
import { priceRows, priceUpdates, readPrice } from './prices'
import { readRelayKeys } from './relay-keys'
import {
  connectionTest,
  gatewayFilter,
  movedTo,
  refusalOf,
  routesChange,
  toldOtherwise,
  withoutRoute,
  withRoute,
  withRouteField,
} from './routes'
import { connection, model, settingsView } from './sample-settings'
import { createSettings } from './settings'

const relayKey = (mark: string) => `sk-${mark.repeat(16)}`

describe('gateways', () => {
  test('are the same but for a last slash, a last /v1 and the two hosts of the relay', () => {
    expect(gatewayOf(' https://a.test/v1// ')).toBe('https://a.test')
    expect(gatewayOf('https://a.test/v2')).toBe('https://a.test/v2')
    expect(gatewayOf('https://suxi.invalid/v1')).toBe(relayGateway)
    expect(gatewayOf(presets[0].baseUrl)).toBe(relayGateway)
  })

  test.each([
    ['http://127.0.0.1:8080/v1', true],
    ['ark.cn-beijing', false],
    ['https://user:word@a.test', false],
    ['https://a.test/?key=1', false],
    ['https://a.test/v1/chat/completions#', true],
    ['https://a.test/#key', false],
    ['ftp://a.test', false],
    ['https://', false],
  ])('%s', (address, valid) => expect(isGatewayAddress(address)).toBe(valid))
})

describe('a typed connection', () => {
  const draft = { ...emptyDraft, name: 'A', baseUrl: 'https://a.test', apiKey: 'k' }

  test('takes the name of its provider, and gives no key to another gateway', () => {
    const [relay, minimax] = presets
    const named = withAddress({ ...emptyDraft, apiKey: 'k' }, relay.baseUrl)
    expect(named).toMatchObject({ name: relay.name, apiKey: '' })
    expect(withAddress({ ...named, apiKey: 'k' }, `${relay.baseUrl}/v1`).apiKey).toBe('k')
    expect(withAddress(named, minimax.baseUrl).name).toBe(minimax.name)
    expect(withAddress({ ...named, name: '我的' }, minimax.baseUrl).name).toBe('我的')
    expect(withAddress(named, 'https://x.test').name).toBe('')
  })

  test('says what is wrong in the order of the form', () => {
    expect(faultOf(emptyDraft)).toBe('请填写 API 连接名称')
    expect(faultOf({ ...draft, baseUrl: 'a' })).toContain('接口地址')
    expect(faultOf({ ...draft, apiKey: ' ' })).toBe('请填写 API 密钥')
    expect(faultOf({ ...draft, threshold: '0.2' })).toContain('0.25～100 MB')
    expect(faultOf(draft)).toBeNull()
  })

  test('leaves a stored key where it belongs', () => {
    const stored = connection('a', { maxImageBytes: 300_001 })
    const edited = draftOf(stored)
    expect(faultOf({ ...edited, baseUrl: 'https://b.test' }, stored)).toBe(
      '网关已更换，请填写新网关的密钥',
    )
    // A relay's address was copied with the page that was open, and is mended now.
    const copied = connection('a', { baseUrl: 'https://a.test/console/token' })
    expect(faultOf({ ...edited, baseUrl: 'https://a.test/v1/' }, copied)).toBeNull()
    // Neither the key nor the rounded size is sent back.
    expect(Object.keys(bodyOf(edited, stored))).toEqual(['name', 'baseUrl', 'authMode', 'enabled'])
    expect(bodyOf({ ...edited, threshold: '' }, stored)).toMatchObject({ maxImageBytes: null })
    expect(bodyOf({ ...draft, threshold: '4.5' })).toMatchObject({ maxImageBytes: 4718592 })
  })
})

describe('pasted relay keys', () => {
  test('may carry names, and come once each', () => {
    const text = `主账号\t${relayKey('a')}\r\n\n ${relayKey('b')}\u200b \n又一个\t${relayKey('a')}`
    expect(readRelayKeys(text)).toEqual([
      { name: '主账号', apiKey: relayKey('a') },
      { name: '', apiKey: relayKey('b') },
    ])
  })

  test.each([
    ['21 lines', Array(21).fill(relayKey('a')).join('\n'), '请一次粘贴 1 至 20 个 SUXI 密钥'],
    ['a short key', `${relayKey('a')}\nsk-short`, '第 2 行格式有误'],
    ['a management key', `sk-Admin-${'a'.repeat(16)}`, '第 1 行格式有误'],
    ['a key as name', `${relayKey('b')}\t${relayKey('a')}`, '第 1 行格式有误'],
    ['a tab in the name', `a\tb\t${relayKey('a')}`, '第 1 行格式有误'],
  ])('%s', (_name, text, message) => expect(() => readRelayKeys(text)).toThrow(message))
})

/** Names as relays list them. */
test.each([
  [
    'chat',
    `gpt-4o gpt-4o-all gpt-5.2-pro gpt-oss:20b chatgpt-4o-latest openai/o3 o4-mini-high codex-mini-latest
    claude-3-7-sonnet-20250219-thinking anthropic.claude-opus-4-6-v1:0 aws-claude-sonnet-4 gemini-2.5-flash-lite
    google/gemini-3-pro-preview gemma-3-27b-it grok-4-fast-reasoning grok-code-fast-1 Pro/deepseek-ai/DeepSeek-R1
    qwen-max qwen3-omni-flash qwen-vl-ocr Qwen/QwQ-32B kimi-k2.5 moonshot-v1-8k glm-4.5v chatglm_turbo
    doubao-seed-1-6-vision-250815 Doubao-pro-32k doubao-1-5-lite-32k ernie-4.5-turbo-vl hunyuan-turbos-latest hy3
    MiniMax-M2.1 MiniMax-Text-01 abab6.5s-chat meta-llama/Llama-3.3-70B-Instruct codellama-34b mixtral-8x7b
    codestral-latest pixtral-large-latest step-3.5-flash step-1-8k yi-lightning Baichuan4 SparkDesk-v4.0
    command-r-plus sonar-pro amazon.nova-pro-v1:0`,
  ],
  [
    'image',
    `gpt-image-1.5 gpt-4o-image-vip sora_image dall-e-3 gpt-4-dalle gemini-2.5-flash-image-preview
    gemini-2.0-flash-exp-image-generation gemini-nano-banana-2.1 nano-banana-pro imagen-4.0-ultra-generate-001
    doubao-seedream-4-5-251128 doubao-seededit-3-0-i2i-250628 qwen-image-edit-plus Qwen/Qwen-Image z-image-turbo
    wan2.6-t2i wan2.5-i2i-preview grok-2-image grok-imagine-1.0 flux-kontext-pro mj_imagine midjourney
    step-1x-medium hunyuan-image-3.0 glm-image cogview-4 ernie-irag-edit image-01-live MiniMax-H3-Image
    Janus-Pro-7B nova-canvas-v1 recraftv3 ideogram-v3 kling-image-o1`,
  ],
  ['video', 'jimeng-video-3.0 doubao-video-t2v minimax/video-01 jimeng_ti2v_v30_pro ltx-2-pro'],
  [
    'audio',
    `tts-1-hd gpt-4o-mini-tts speech-2.6-hd gemini-2.5-pro-preview-tts qwen3-tts-flash whisper-1
    gpt-4o-transcribe qwen3-asr-flash FunAudioLLM/CosyVoice2-0.5B eleven_v3`,
  ],
  [
    undefined,
    `text-embedding-3-large gemini-embedding-001 Qwen/Qwen3-Embedding-4B BAAI/bge-m3 qwen3-reranker-8b
    omni-moderation-latest gpt-4o-realtime-preview gemini-2.0-flash-live-001 qwen3-omni-flash-realtime
    gemini-2.5-flash-native-audio-preview suno_music hunyuan3d-2.1 doubao-seed3d-1-0-250928`,
  ],
])('names of models for %s', (kind, names) => {
  const misplaced = names.split(/\s+/).filter(name => namedKind(name) !== kind)
  expect(misplaced).toEqual([])
})

test('built-in models keep their kind when a gateway offers them', () => {
  const { imageVersions, videoModels, servicePresets } = catalog
  const films = videoModels.flatMap(({ upstreamModelId }) => upstreamModelId ?? [])
  const pictures = imageVersions.map(({ upstreamModelId }) => upstreamModelId)
  expect(pictures.filter(name => namedKind(name) !== 'image')).toEqual([])
  expect(films.filter(name => namedKind(name) === 'chat')).toEqual([])
  expect(servicePresets.chat.filter(({ id }) => namedKind(id) !== 'chat')).toEqual([])
})

describe('models of a gateway', () => {
  test.each([
    ['gpt-4o-mini', 'chat', 'gpt'],
    ['openai/gpt-5.2', 'chat', 'gpt'],
    ['gpt-image-1', 'image', 'openai'],
    ['gpt-4o-mini-tts', 'audio', 'minimax-speech'],
    ['openai/whisper-1', 'audio', 'minimax-speech'],
    ['deepseek-v3.2', 'chat', 'deepseek'],
    ['claude-opus-4-6', 'chat', 'chat-other'],
    ['Qwen-Edit', 'image', 'qwen'],
    ['gemini-embedding-001', 'image', 'other'],
    ['gemini-3-pro-image', 'image', 'nano-banana'],
  ])('%s is a model for %s', (id, kind, series) =>
    expect(placeOf(id, [], {})).toEqual({ kind, series }),
  )

  test('are added in one call, each once', async () => {
    const view = settingsView({
      connections: [connection('a/b')],
      models: [
        model('old', { upstreamModelId: 'OLD', protocol: 'own' }),
        model('bound'),
        model('gpt-5.5', { kind: 'chat', series: 'gpt', protocol: 'talk' }),
      ],
      routes: { old: [{ connectionId: 'z' }], bound: [{ connectionId: 'a/b' }] },
    })
    const { request, calls } = scriptedFetch(({ method }) =>
      method === 'GET' ? view : { settings: view },
    )
    const add = (...ids: string[]) =>
      addModels(createSettings(request), view.connections[0], ids, { clip: 'unknown-series' })

    expect(await add('bound')).toEqual({ added: 0, mended: 0, refused: [] })
    const names = ['old', 'clip', 'bound', 'Clip', 'gpt-5.5', 'speech-3']
    expect(await add(...names)).toEqual({ added: 4, mended: 0, refused: [] })
    const sent = calls.filter(({ method }) => method !== 'GET')
    expect(sent.map(({ method, url }) => [method, url])).toEqual([
      ['POST', '/api/admin/v2/models/batch-save'],
    ])
    const route = { connectionId: 'a/b', upstreamModelId: 'old', protocol: 'own' }
    expect(sent[0].body).toEqual({
      models: [
        { id: 'old', routes: [{ connectionId: 'z' }, route] },
        expect.objectContaining({ kind: 'video', series: 'video-other', enabled: false }),
        expect.objectContaining({ id: 'gpt-5.5', enabled: true }),
        expect.objectContaining({ kind: 'audio', enabled: true }),
      ],
    })
  })

  test('that cannot be added are named, and stop none of the others', async () => {
    const view = settingsView({ connections: [connection('a')], models: [model('bound')] })
    const refused = [{ index: 1, error: '模型「two」：名称过长' }]
    const { request } = scriptedFetch(({ method }) =>
      method === 'GET' ? view : { settings: view, refused },
    )
    const names = ['one', 'two', 'three']
    const answer = await addModels(createSettings(request), view.connections[0], names, {})
    expect(answer).toMatchObject({ added: 2, refused: [{ name: 'two', error: refused[0].error }] })
  })

  test('take their place anew when they are chosen again', async () => {
    const film: Partial<ServiceModel> = { kind: 'video', resolutions: ['默认'] }
    const view = settingsView({
      connections: [connection('a')],
      models: [
        model('veo_3_1', { ...film, builtin: true, series: 'video-veo', resolutions: ['8s'] }),
        model('veo-4', { ...film, builtin: false, series: 'video-veo' }),
        model('claude', { builtin: false, upstreamModelId: 'claude-opus-4-6' }),
        model('text-embedding-3', { builtin: false }),
        model('flux', { builtin: false, upstreamModelId: 'Flux-Dev' }),
        model('flux-pro', { builtin: false }),
      ],
      routes: {
        'veo-4': [{ connectionId: 'a' }],
        claude: [{ connectionId: 'a' }],
        flux: [{ connectionId: 'a', upstreamModelId: 'Flux-Dev' }],
        'flux-pro': [{ connectionId: 'a' }],
      },
    })
    const { request, calls } = scriptedFetch(({ method }) =>
      method === 'GET' ? view : { settings: view },
    )
    const twice = ['Flux-Pro', 'flux-pro']
    const chosen = ['veo-4', 'claude-opus-4-6', 'sora-2', 'text-embedding-3', 'flux-dev', ...twice]
    const series = { 'veo-4': 'video-veo', 'sora-2': 'video-sora' }
    const answer = await addModels(createSettings(request), view.connections[0], chosen, series)
    expect(answer).toEqual({ added: 4, mended: 1, refused: [] })
    const route = { connectionId: 'a', upstreamModelId: 'text-embedding-3', protocol: 'p' }
    expect(calls.at(-1)?.body).toEqual({
      models: [
        { id: 'veo-4', resolutions: ['8s'] },
        expect.objectContaining({ kind: 'chat', upstreamModelId: 'claude-opus-4-6' }),
        expect.objectContaining({ resolutions: ['4s', '8s', '12s'], enabled: true }),
        { id: 'text-embedding-3', routes: [route] },
        { id: 'flux', routes: [{ connectionId: 'a', upstreamModelId: 'flux-dev' }] },
      ],
    })
  })

  test('are matched with the connections that can carry them', () => {
    const connections = [
      connection('a'),
      connection('b', { authMode: 'x-goog-api-key' }),
      connection('c', { enabled: false }),
    ]
    const models = [
      model('one'),
      model('two'),
      model('talk', { kind: 'chat' }),
      model('bound'),
      model('own', { builtin: false }),
    ]
    const view = settingsView({ connections, models, routes: { bound: [{ connectionId: 'c' }] } })
    const lists = { a: ['one', 'two', 'own'], b: ['two', 'talk', 'bound', 'new'], c: ['hidden'] }
    const matches = matchModels(view, connections, lists)
    expect(matches.matched.map(match => [match.model.id, match.sources.length])).toEqual([
      ['one', 1],
      ['two', 2],
      ['bound', 1],
      ['own', 1],
    ])
    expect(matches.unmatched).toEqual(['new'])
    expect(suggestedSources(matches)).toEqual({ one: 'a' })
  })
})

describe('routes', () => {
  test('without one a model goes off in the same request', () => {
    expect(routesChange(model('a', { enabled: true }), [])).toEqual({ routes: [], enabled: false })
    expect(routesChange(model('a'), [])).toEqual({ routes: [] })
  })

  test('come back as they were, where they were', () => {
    const routes = [{ connectionId: 'a', upstreamModelId: 'x' }, { connectionId: 'b' }]
    const dropped = { route: routes[0], place: 0, wasOn: false }
    expect(withRoute(withoutRoute(routes, 'a'), 'a', dropped)).toEqual(routes)
    expect(withRoute([], 'a', { ...dropped, place: 3 })).toEqual([routes[0]])
    expect(withRoute(routes, 'c')).toEqual([...routes, { connectionId: 'c' }])
  })

  test('say why a connection cannot speak', () => {
    const speaker = model('say', { kind: 'audio' })
    expect(refusalOf(connection('a', { baseUrl: 'http://a.test' }), speaker)).toContain('https://')
    expect(refusalOf(connection('a', { authMode: 'x-goog-api-key' }), speaker)).toBe('协议不兼容')
    expect(refusalOf(connection('a'), speaker)).toBe('')
  })

  test('keep every field, also unknown ones', () => {
    const route = { connectionId: 'a', upstreamModelId: 'x', upstreamPath: '/v9' }
    expect(withRouteField([route], 'a', 'upstreamModelId', ' y ')).toEqual([
      { ...route, upstreamModelId: 'y' },
    ])
    expect(withRouteField([route], 'a', 'upstreamModelId', ' ')).toEqual([
      { connectionId: 'a', upstreamPath: '/v9' },
    ])
    expect(movedTo(['a', 'b', 'c'], id => id, 'a', 'c')).toEqual(['b', 'c', 'a'])
  })

  test('that the form of their model does not reach are named there', () => {
    const own = { connectionId: 'a', upstreamModelId: 'ep-1', protocol: 'P' }
    const view = settingsView({
      connections: [connection('a')],
      routes: { m: [own, { connectionId: 'gone', upstreamModelId: 'x' }] },
    })
    expect(toldOtherwise(view, model('m'), 'upstreamModelId')).toContain('「A」单独使用 ep-1，')
    expect(toldOtherwise(view, model('m'), 'protocol')).toBe('')
  })

  test('are found by every key of a gateway', () => {
    const connections = [connection('a'), connection('b', { baseUrl: 'https://a.test/v1' })]
    const view = settingsView({ connections: [...connections, connection('c')] })
    const test = connectionTest(view, gatewayFilter('https://a.test'))
    expect(['a', 'b', 'c'].filter(test)).toEqual(['a', 'b'])
  })
})

test('prices: only changed rows go out, each with what is left in it', () => {
  expect(['1000000', '0.1234', '', '0.12345', '1000000.1', '1e3', '-1'].map(readPrice)).toEqual([
    1000000,
    0.1234,
    null,
    undefined,
    undefined,
    undefined,
    undefined,
  ])
  const view = settingsView({
    connections: [connection('a')],
    models: [model('one'), model('two'), model('clip', { kind: 'video' })],
    routes: {
      one: [{ connectionId: 'a', imagePricesYuan: { '1K': 0.2, '2K': 0.4 } }],
      two: [{ connectionId: 'a' }, { connectionId: 'gone' }],
      clip: [{ connectionId: 'a' }],
    },
  })
  const rows = priceRows(view)
  expect(rows.map(row => [row.model.id, row.connection, row.isBackup])).toEqual([
    ['one', 'A', false],
    ['two', 'A', false],
    ['two', '已移除', true],
  ])
  const edited = new Map([
    [rows[0].key, { '1K': '0.3', '2K': '', '4K': '' }],
    [rows[1].key, rows[1].stored],
  ])
  expect(priceUpdates(rows, edited)).toEqual([
    { modelId: 'one', connectionId: 'a', imagePricesYuan: { '1K': 0.3 } },
  ])
  edited.set(rows[2].key, { '1K': '', '2K': 'x', '4K': '' })
  expect(() => priceUpdates(rows, edited)).toThrow('two · 已移除 · 2K 请输入')
})

test('changes take turns, so that no late answer hides a newer one', async () => {
  const answers: ((view: SettingsView) => void)[] = []
  const { request, calls } = scriptedFetch(
    () => new Promise(resolve => answers.push(settings => resolve({ settings }))),
  )
  const settings = createSettings(request)
  const first = settings.change('PATCH', '/models/a', {})
  const second = settings.change('PATCH', '/models/b', {})
  await expect.poll(() => calls.length).toBe(1)
  answers[0](settingsView())
  await first
  await expect.poll(() => calls.length).toBe(2)
  answers[1](settingsView({ models: [model('b')] }))
  await second
  expect(settings.view.getState()?.models).toHaveLength(1)
})
