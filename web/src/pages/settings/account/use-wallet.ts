import { useCallback, useEffect, useState } from 'react'
import {
  type HostedSession,
  type LedgerPage,
  type PaymentChannel,
  type PointPack,
  readBilling,
  type WalletSummary,
} from '../../../api/billing'
import { messageOf } from '../../../api/request'

/** What is known of the hosted account so far. */
interface Shown {
  session?: HostedSession
  summary?: WalletSummary
  packs?: PointPack[]
  ledger?: LedgerPage
  error?: string
}

/** What the user wants to buy. It stays when the account is read again. */
interface Choices {
  sku?: string
  channel?: PaymentChannel
  amountCents: number
  /** Sent again with the same pack until an order has come about, so that none is made twice. */
  attempt?: { sku: string; requestId: string }
}

export interface Wallet extends Shown {
  choices: Choices
  choose: (part: Partial<Choices>) => void
  /** Of the ledger. */
  page: number
  openPage: (page: number) => void
  /** Reads everything again, the ledger from its first page. */
  refresh: () => void
}

/** `onRead` is called whenever the account is read again. */
export function useWallet(request: typeof fetch, onRead: () => void): Wallet {
  // A new object reads again, also when the page stays the same.
  const [wanted, setWanted] = useState({ page: 1 })
  const [shown, setShown] = useState<Shown>({})
  const [choices, setChoices] = useState<Choices>({ amountCents: 5000 })

  useEffect(() => {
    const control = new AbortController()
    const { signal } = control
    const show = (part: Shown) => {
      if (!signal.aborted) setShown(last => ({ ...last, ...part }))
    }
    const read = <T>(path: string) => readBilling<T>(request, path, signal)
    const fail = (failure: unknown) => show({ error: messageOf(failure, '钱包暂不可用') })

    const readSummary = async () => {
      const summary = await read<WalletSummary>('summary')
      show({ summary })
      if (summary.unit !== 'points') return
      const { packs } = await read<{ packs: PointPack[] }>('point-packs')
      show({ packs })
    }
    const readAll = async () => {
      const session = await read<HostedSession>('session')
      show({ session })
      if (!session.account) return
      readSummary().catch(fail)
      read<LedgerPage>(`ledger?page=${wanted.page}`).then(ledger => show({ ledger }), fail)
    }
    setShown({})
    onRead()
    readAll().catch(fail)
    return () => control.abort()
  }, [request, onRead, wanted])

  const openPage = useCallback((page: number) => setWanted({ page }), [])
  const refresh = useCallback(() => setWanted({ page: 1 }), [])
  const choose = (part: Partial<Choices>) => setChoices(last => ({ ...last, ...part }))
  return { ...shown, page: wanted.page, openPage, refresh, choices, choose }
}
