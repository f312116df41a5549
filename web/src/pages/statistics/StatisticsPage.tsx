import { useEffect } from 'react'
import { settingsAddress } from '../../host/addresses'
import { router, useAddress } from '../../host/router'
import type { CanvasRuntime } from '../../host/runtime'
import { ErrorLine } from '../../ui/Field'
import { Indicator } from '../../ui/Indicator'
import { Link } from '../../ui/Link'
import { Select } from '../../ui/Select'
import { BillingView } from './BillingView'
import { ImageView } from './ImageView'
import { addressOf, callsId, type Place, periods, readPlace } from './place'
import './statistics.css'
import { TokenView } from './TokenView'
import { type Answer, useStats } from './use-stats'

const periodOptions = periods.map(days => ({ value: String(days), label: `最近 ${days} 天` }))

export function StatisticsPage({ runtime: { request } }: { runtime: CanvasRuntime }) {
  const place = readPlace(useAddress().query)
  const { view, days, page } = place
  const answer = useStats(request, view, days)
  const isRead = answer?.read !== undefined
  // A shared address may name a part that was not there yet when the page opened.
  useEffect(() => {
    if (isRead && location.hash === `#${callsId}`)
      document.getElementById(callsId)?.scrollIntoView()
  }, [isRead])

  const inPoints = answer?.read?.view === 'billing' && answer.read.stats.unit === 'points'
  const views = [
    { view: 'images', label: '生图统计' },
    { view: 'tokens', label: 'Token 统计' },
    { view: 'billing', label: inPoints ? '积分统计' : '金额统计' },
  ] as const
  return (
    <main className="page">
      <header>
        <h1 className="page-title">调用统计</h1>
        <Select
          className="period num"
          label="调用统计时段"
          options={periodOptions}
          value={String(days)}
          onChange={value => {
            router.push(addressOf({ view, days: Number(value), page: page ? 1 : 0 }))
          }}
        />
      </header>
      <nav className="stats-views" aria-label="统计类型">
        {views.map(({ view: other, label }) => (
          <Link
            key={other}
            href={addressOf({ view: other, days, page: 0 })}
            aria-current={other === view ? 'page' : undefined}
          >
            {label}
          </Link>
        ))}
        <Indicator current={view + inPoints} />
        <p>{explain(view, inPoints)}</p>
      </nav>
      <Content place={place} answer={answer} />
    </main>
  )
}

function explain(view: Place['view'], inPoints: boolean): string {
  if (view === 'images') {
    return '费用只含图片，按下单时的单价估算；视频、语音和转写不计入，之后补填的单价也不补算。'
  }
  if (view === 'tokens') return '仅统计本机 API 返回的对话 Token 用量，不涉及费用。'
  return inPoints ? '仅统计澄岚官方托管的积分。' : '仅统计澄岚官方托管账户的收支。'
}

function Content({ place, answer }: { place: Place; answer?: Answer }) {
  if (!answer) return <p className="say">正在读取调用统计…</p>
  const { read } = answer
  if (!read) return <Failure view={place.view} answer={answer} />
  if (read.view === 'images') return <ImageView place={place} stats={read.stats} />
  if (read.view === 'tokens') return <TokenView place={place} stats={read.stats} />
  return <BillingView stats={read.stats} />
}

function Failure({ view, answer }: { view: Place['view']; answer: Answer }) {
  if (view === 'billing' && !answer.isSignedOut) {
    return (
      <p className="say" role="alert">
        {answer.error}
        {'\u3000'}
        <Link href={settingsAddress('wallet')}>账户与充值</Link>
      </p>
    )
  }
  if (view === 'billing') {
    return (
      <p className="say" role="alert">
        这里只有澄岚托管账户的收支。用自己的 API 时，请看{' '}
        <Link href={addressOf({ view: 'images', days: 30, page: 0 })}>生图统计</Link>
      </p>
    )
  }
  return (
    <div className="say">
      <ErrorLine>暂时无法读取调用统计，请重新打开页面再试。</ErrorLine>
    </div>
  )
}
