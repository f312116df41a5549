import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import protocols from '@models/protocols.json'
import series from '@models/series.json'
import { expect, test } from 'vitest'
import type { ModelRoute, SettingsView } from '../../api/settings'
import { scriptedFetch } from '../scripted-fetch'
import { addModels } from './add-models'
import { connection, settingsView } from './sample-settings'
import { createSettings } from './settings'

// The stand-in for a relay, what the server tells of its list, and what the page makes of each name.
const folder = new URL('../../../../tests/support/ai_services/new_api/', import.meta.url)
const read = (name: string) => JSON.parse(readFileSync(new URL(name, folder), 'utf8'))

async function choose(name: string): Promise<{ routes: ModelRoute[] }[]> {
  const { known, videoSeries } = read('told.json')
  const connections = [connection('relay')]
  const view = settingsView({ connections, models: known, series, protocols } as SettingsView)
  const { request, calls } = scriptedFetch(({ method }) =>
    method === 'GET' ? view : { settings: view },
  )
  await addModels(createSettings(request), connections[0], [name], videoSeries)
  return calls.find(({ method }) => method === 'POST')?.body.models
}

/** After a change: `npm test -- relay-models -u`. */
test('names of a relay become the models that the server is tested with', async () => {
  const lines: string[] = []
  for (const name of read('told.json').models) {
    lines.push(`  ${JSON.stringify(name)}: ${JSON.stringify(await choose(name))}`)
  }
  const file = fileURLToPath(new URL('chosen.json', folder))
  await expect(`{\n${lines.join(',\n')}\n}\n`).toMatchFileSnapshot(file)
})
