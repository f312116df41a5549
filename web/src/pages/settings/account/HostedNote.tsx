import { useEffect, useState } from 'react'
import { type HostedSession, readBilling } from '../../../api/billing'
import { settingsAddress } from '../../../host/addresses'
import { Link } from '../../../ui/Link'

/** Says that the hosted account takes all calls, so that the user's own connections and models rest. */
export function HostedNote({ request }: { request: typeof fetch }) {
  const [isHosted, setHosted] = useState(false)
  useEffect(() => {
    const control = new AbortController()
    readBilling<HostedSession>(request, 'session', control.signal).then(
      ({ hosted }) => setHosted(hosted),
      // Whoever opens the account reads why it can't be read.
      () => undefined,
    )
    return () => control.abort()
  }, [request])
  if (!isHosted) return null
  return (
    <p className="say">
      当前由澄岚官方托管调用模型，此处的 API 与模型暂不生效。
      <Link href={settingsAddress('wallet')}>前往账户切回自带 API</Link>
    </p>
  )
}
