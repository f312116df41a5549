import { QRCodeSVG } from 'qrcode.react'
import { useEffect, useRef, useState } from 'react'
import { type OrderState, readBilling, type TopupOrder } from '../../../api/billing'
import { Button } from '../../../ui/Button'
import { Modal } from '../../../ui/Modal'

export interface OpenOrder extends TopupOrder {
  title: string
  /** For a pack of points: what had been handed out before. More than that means that it was paid. */
  totalBefore?: number
}

interface Props {
  order: OpenOrder
  request: typeof fetch
  onClose: () => void
  onPaid: () => void
}

const pause = 2500

/** Shows the code to scan and waits until it is paid. */
export function OrderDialog({ order, request, onClose, onPaid }: Props) {
  const status = useOrderStatus(order, request, onPaid)
  const seconds = useSecondsLeft(order.expiresAt)
  const isOver = seconds === 0 || status === 'expired' || status === 'closed'
  return (
    <Modal label="扫码充值" className="pay" onClose={onClose}>
      <h2 className="panel-title num">{order.title}</h2>
      {!isOver && (
        <QRCodeSVG value={order.qrCodeUrl} size={212} marginSize={4} title="付款码" role="img" />
      )}
      <p className="num" role="status">
        {isOver
          ? '付款码已失效，请刷新余额确认结果'
          : status === 'offline'
            ? '正在重新查询支付状态…'
            : status === 'paid'
              ? '已支付，等待入账…'
              : `请扫码支付 · ${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`}
      </p>
      <Button onClick={onClose}>关闭</Button>
    </Modal>
  )
}

function useSecondsLeft(end: number): number {
  const left = () => Math.max(0, Math.ceil((end - Date.now()) / 1000))
  const [seconds, setSeconds] = useState(left)
  // biome-ignore lint/correctness/useExhaustiveDependencies: `left` reads nothing but `end`
  useEffect(() => {
    const timer = window.setInterval(() => setSeconds(left()), 1000)
    return () => window.clearInterval(timer)
  }, [end])
  return seconds
}

/** Asks for the order until it is paid or over; "offline" after a question that failed. */
function useOrderStatus(
  { orderId, expiresAt, totalBefore }: OpenOrder,
  request: typeof fetch,
  onPaid: () => void,
): OrderState['status'] | 'offline' {
  const [status, setStatus] = useState<OrderState['status'] | 'offline'>('pending')
  const paid = useRef(onPaid)
  paid.current = onPaid
  useEffect(() => {
    const control = new AbortController()
    let timer = 0
    const ask = async () => {
      const path = `topup-orders/${encodeURIComponent(orderId)}`
      const answer = await readBilling<OrderState>(request, path, control.signal).catch(() => null)
      if (control.signal.aborted) return
      const hasPoints = totalBefore !== undefined && (answer?.totalPoints ?? 0) > totalBefore
      if (hasPoints || answer?.status === 'credited') {
        paid.current()
        return
      }
      setStatus(answer?.status ?? 'offline')
      const isOver = answer?.status === 'expired' || answer?.status === 'closed'
      if (!isOver && Date.now() < expiresAt) timer = window.setTimeout(ask, pause)
    }
    ask()
    return () => {
      control.abort()
      window.clearTimeout(timer)
    }
  }, [request, orderId, expiresAt, totalBefore])
  return status
}
