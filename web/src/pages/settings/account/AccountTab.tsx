import { RefreshCw } from 'lucide-react'
import { createPortal } from 'react-dom'
import { postBilling } from '../../../api/billing'
import { Button } from '../../../ui/Button'
import { ErrorLine } from '../../../ui/Field'
import { Notice } from '../../../ui/Notice'
import { type Actions, useActions } from '../../../ui/use-actions'
import { Figures } from '../../figures/Figures'
import './account.css'
import { Choice } from './Choice'
import { Ledger } from './Ledger'
import { SignIn } from './SignIn'
import { summaryFigures } from './summary'
import { Topup } from './Topup'
import { useWallet, type Wallet } from './use-wallet'

interface Props {
  request: typeof fetch
  /** Takes what belongs beside the title of the page. */
  heading: HTMLElement | null
}

/** The hosted account, which can pay for calls in place of the user's own connections. */
export function AccountTab({ request, heading }: Props) {
  const actions = useActions()
  const wallet = useWallet(request, actions.clearError)
  const { session } = wallet

  /** Sends a change and shows the account as it is afterwards. */
  const change = (path: string, body: object) =>
    actions.run(path, async () => {
      await postBilling(request, path, body)
      wallet.refresh()
    })

  const isStuck = session?.hosted && !session.account
  const ownKeys = isStuck && (
    <Button busy={actions.busy.has('mode')} onClick={() => change('mode', { hosted: false })}>
      切回自带 API
    </Button>
  )
  return (
    <div className="account">
      <ErrorLine>{actions.error || wallet.error}</ErrorLine>
      {session && !session.configured && (
        <>
          <p className="say">此版本尚未接入计费网关，可继续使用自带 API。</p>
          {ownKeys}
        </>
      )}
      {session?.configured && !session.account && (
        <SignIn actions={actions} onSignIn={form => change('login', form)}>
          {ownKeys}
        </SignIn>
      )}
      {session?.configured && session.account && (
        <>
          {heading &&
            createPortal(
              <>
                <span className="num secondary">{session.account}</span>
                <Button icon={RefreshCw} onClick={wallet.refresh}>
                  刷新
                </Button>
                <Button busy={actions.busy.has('logout')} onClick={() => change('logout', {})}>
                  退出登录
                </Button>
              </>,
              heading,
            )}
          <SignedIn request={request} wallet={wallet} actions={actions} change={change} />
        </>
      )}
      <Notice actions={{ ...actions, error: '' }} />
    </div>
  )
}

interface SignedInProps {
  request: typeof fetch
  wallet: Wallet
  actions: Actions
  change: (path: string, body: object) => void
}

function SignedIn({ request, wallet, actions, change }: SignedInProps) {
  const { session, summary, ledger } = wallet
  const isBusy = actions.busy.size > 0
  // The gateway may say it in either answer.
  const inPoints = summary?.unit === 'points' || ledger?.unit === 'points'
  return (
    <>
      <Choice
        title="调用方式"
        value={session?.hosted ? 'hosted' : 'own'}
        options={[
          { value: 'own', label: '自带 API', disabled: isBusy },
          { value: 'hosted', label: '澄岚官方托管', disabled: isBusy || !summary },
        ]}
        onChange={value => change('mode', { hosted: value === 'hosted' })}
      />
      {summary && (
        <>
          <Figures of={summaryFigures(summary, inPoints)} />
          <Topup request={request} wallet={wallet} summary={summary} actions={actions} />
        </>
      )}
      {ledger && <Ledger wallet={wallet} ledger={ledger} inPoints={inPoints} />}
    </>
  )
}
