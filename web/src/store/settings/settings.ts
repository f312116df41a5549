import { createStore, type StoreApi } from 'zustand/vanilla'
import {
  changeSettings,
  type GatewayModels,
  readGatewayModels,
  readSettings,
  type SettingsView,
} from '../../api/settings'

type Method = Parameters<typeof changeSettings>[1]

/** The settings of providers and models as the server last told them, and the way to change them. */
export interface Settings {
  view: StoreApi<SettingsView | null>
  load(fallback?: string): Promise<SettingsView>
  /** Sends a change and shows the settings that it led to. Throws with the text for the user. */
  change<T = object>(method: Method, path: string, body?: unknown, fallback?: string): Promise<T>
  gatewayModels(connectionId: string): Promise<GatewayModels>
}

export function createSettings(request: typeof fetch): Settings {
  const view = createStore<SettingsView | null>(() => null)
  // One call after the other: an answer that came late would show settings from before a later change.
  let last: Promise<unknown> = Promise.resolve()
  const inTurn = <T>(call: () => Promise<T>): Promise<T> => {
    const turn = last.then(call)
    last = turn.catch(() => undefined)
    return turn
  }
  const read = async (fallback: string) => {
    const settings = await readSettings(request, fallback)
    view.setState(settings, true)
    return settings
  }

  return {
    view,
    load: (fallback = '加载 API 设置失败，请重试') => inTurn(() => read(fallback)),
    change: <T>(method: Method, path: string, body?: unknown, fallback = '保存失败，请重试') =>
      inTurn(async () => {
        const answer = await changeSettings<T>(request, method, path, body, fallback)
        if (answer.settings) view.setState(answer.settings, true)
        else await read('加载 API 设置失败，请重试')
        return answer
      }),
    gatewayModels: connectionId => readGatewayModels(request, connectionId),
  }
}
