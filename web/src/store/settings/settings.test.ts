import { describe, expect, test } from 'vitest'
import type { SettingsView } from '../../api/settings'
import { scriptedFetch } from '../scripted-fetch'
import { addModels, placeOf } from './add-models'
import { bodyOf, draftOf, emptyDraft, faultOf, withAddress } from './connection-form'
import { gatewayOf, isGatewayAddress, presets, relayGateway } from './gateways'
import { matchModels, suggestedSources } from './match-models'
import { priceRows, priceUpdates, readPrice } from './prices'
import { readRelayKeys } from './relay-keys'
import { connectionTest, gatewayFilter, movedTo, routesChange, withRouteField } from './routes'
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
    expect(faultOf({ ...edited, baseUrl: 'https://a.test/v1/' }, stored)).toBeNull()
    // Neither the key nor the rounded size is sent back.
    expect(Object.keys(bodyOf(edited, stored))).toEqual(['name', 'baseUrl', 'authMode', 'enabled'])
    expect(bodyOf({ ...edited, threshold: '' }, stored)).toMatchObject({ maxImageBytes: null })
    expect(bodyOf({ ...draft, threshold: '4.5' })).toMatchObject({ maxImageBytes: 4718592 })
  })
})

describe('pasted relay keys', () => {
  test('may carry names, and come once each', () => {
    const text = `主账号\t${relayKey('a')}\r\n\n ${relayKey('b')} \n又一个\t${relayKey('a')}`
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

describe('models of a gateway', () => {
  test.each([
    ['gpt-4o-mini', 'chat', 'gpt'],
    ['openai/gpt-5.2', 'chat', 'gpt'],
    ['gpt-image-1', 'image', 'openai'],
    ['gpt-4o-mini-tts', 'audio', 'minimax-speech'],
    ['openai/whisper-1', 'audio', 'minimax-speech'],
    ['Qwen-Edit', 'image', 'qwen'],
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

    expect(await add('bound')).toBe(0)
    expect(await add('old', 'clip', 'bound', 'Clip', 'gpt-5.5', 'speech-3')).toBe(4)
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
