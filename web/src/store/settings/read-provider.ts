import { messageOf } from '../../api/request'
import { settingsPath } from '../../api/settings'
import { gatewayOf, isUsable, relayGateway } from './gateways'
import { readRelayKeys } from './relay-keys'
import type { Settings } from './settings'

interface RelayAnswer {
  results: { index: number; error?: string; connectionId?: string; models?: string[] }[]
}

/**
 * Connects the pasted keys, if there are any, and reads what every usable connection of a provider offers.
 * Answers the lists by connection id, and a line for each key or list that failed.
 */
export async function readProvider(
  settings: Settings,
  gateway: string,
  pasted: string,
): Promise<{ lists: Record<string, string[]>; problems: string[] }> {
  const lists: Record<string, string[]> = {}
  const problems: string[] = []
  const connections = () => settings.view.getState()?.connections ?? []

  if (pasted.trim()) {
    const keys = readRelayKeys(pasted)
    const { relayKeys } = settingsPath
    const answer = await settings.change<RelayAnswer>(
      'POST',
      relayKeys,
      { keys },
      '请求失败，请重试',
    )
    for (const { index, error, connectionId, models = [] } of answer.results) {
      const connection = connections().find(({ id }) => id === connectionId)
      if (error) problems.push(`第 ${index + 1} 把密钥未接入，${error}`)
      // A connection that was there before may read its list in another way.
      else if (
        connection?.enabled &&
        connection.authMode === 'bearer' &&
        connection.baseUrl.replace(/\/+$/, '') === relayGateway
      ) {
        lists[connection.id] = models
      }
    }
  }

  const others = connections().filter(
    connection =>
      gatewayOf(connection.baseUrl) === gateway && isUsable(connection) && !lists[connection.id],
  )
  await Promise.all(
    others.map(async ({ id, name }) => {
      try {
        const { models } = await settings.gatewayModels(id)
        if (models.length === 0) throw new Error('模型目录为空')
        lists[id] = models
      } catch (error) {
        const reason = messageOf(error, '')
        problems.push(`${name} 的模型目录读取失败${reason && `（${reason}）`}`)
      }
    }),
  )
  return { lists, problems }
}
