import type { Page } from 'playwright-core'
import type { LedgerEntry } from '../../src/api/billing'

export interface BillingCall {
  call: string
  // biome-ignore lint/suspicious/noExplicitAny: tests read whatever was sent
  body: any
}

const ledger: [string, string, string | null, number][] = [
  ['12-31T14:32', 'capture', 'Nano Banana Pro', 24],
  ['12-31T14:27', 'hold', 'Nano Banana Pro', 24],
  ['12-31T11:08', 'release', 'Seedream 4.5', 20],
  ['12-31T11:06', 'hold', 'Seedream 4.5', 20],
  ['12-30T18:17', 'capture', 'Seedream 4.5', 20],
  ['12-30T15:40', 'topup', null, 1200],
  ['12-30T15:01', 'capture', 'GPT Image 2', 18],
  ['12-30T14:58', 'refund', 'GPT Image 2', 18],
]

const entries: LedgerEntry[] = ledger.map(([time, kind, model, amount], index) => ({
  ...{ id: 20418 - index, created: `2026-${time}:00`, request: `request-${index}` },
  ...{ kind, model, amount },
}))

const spentByDay = [
  ...[164, 276, 416, 56, 0, 288, 480, 792, 488, 236, 0, 104, -240, 648, 892],
  ...[868, 484, 156, 0, 296, 392, 468, 704, 304, 60, 0, 436, 484, 544, 248],
]

/** What the program answers while somebody is logged in at a gateway, by the last part of the address. */
export const signedIn: Record<string, object> = {
  session: { configured: true, account: 'lan@yunjian.example', hosted: true },
  summary: {
    ...{ unit: 'points', availablePoints: 1284, frozenPoints: 24 },
    ...{ totalPoints: 3700, usedPoints: 2392 },
  },
  'point-packs': {
    packs: [
      { sku: 's', name: '500 点', price: 49 },
      { sku: 'm', name: '1,200 点', price: 108 },
      { sku: 'l', name: '3,000 点', price: 258 },
    ],
  },
  ledger: { unit: 'points', entries, hasMore: true },
  stats: {
    ...{ topupCents: 30000, spentCents: 14256, availableCents: 15504, frozenCents: 240 },
    reconciled: true,
    days: Object.fromEntries(
      spentByDay.map((cents, day) => [`2026-12-${String(day + 2).padStart(2, '0')}`, cents]),
    ),
    models: {
      ...{ 'GPT Image 2': 2411, 'GPT-5.2': 804, 'Nano Banana 2': 300 },
      ...{ 'Nano Banana Pro': 5223, 'Seedream 4.5': 1306 },
    },
  },
}

/** Plays the hosted account, since no program knows a gateway. Answers with an `error` are refusals. */
export async function playAccount(page: Page, answers = signedIn): Promise<BillingCall[]> {
  const sent: BillingCall[] = []
  await page.route(
    url => /^\/api\/desktop\/(billing\/|stats)/.test(url.pathname),
    async handled => {
      const request = handled.request()
      const { pathname, search } = new URL(request.url())
      const path = pathname.replace(/^\/api\/desktop\/(billing\/)?/, '')
      sent.push({ call: `${request.method()} ${path}${search}`, body: request.postDataJSON() })
      const json = answers[path] ?? {}
      await handled.fulfill({ status: 'error' in json ? 400 : 200, json })
    },
  )
  return sent
}
