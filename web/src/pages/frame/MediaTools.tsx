import { useEffect, useState } from 'react'
import { downloadMediaTools, type MediaToolsStatus, readMediaTools } from '../../api/media-tools'
import { messageOf } from '../../api/request'
import { rest } from '../../api/rest'
import { clamp } from '../../model/limits'
import { Button } from '../../ui/Button'
import { ErrorLine } from '../../ui/Field'
import { Modal } from '../../ui/Modal'
import './media-tools.css'

const isLoading = ({ status }: MediaToolsStatus) =>
  status === 'downloading' || status === 'verifying'

const percentOf = ({ progress = 0 }: MediaToolsStatus) => Math.round(clamp(progress, 0, 1) * 100)

function textOf(tools?: MediaToolsStatus): string {
  if (tools?.ready) return '工具已准备好，请重试刚才的操作。'
  if (tools?.status === 'verifying') return '正在校验下载文件…'
  if (tools?.status === 'downloading') return `首次使用正在下载… ${percentOf(tools)}%`
  return '音视频处理需要下载本机工具。'
}

/** Opens by itself when work on sound or film finds its tools missing, and follows their download. */
export function MediaTools({ request }: { request: typeof fetch }) {
  const [isOpen, setOpen] = useState(false)
  const [tools, setTools] = useState<MediaToolsStatus>()
  const [error, setError] = useState('')
  const [isBusy, setBusy] = useState(false)
  /** Raised to ask anew. */
  const [round, setRound] = useState(0)

  useEffect(() => {
    const open = () => {
      setOpen(true)
      setError('')
      setRound(before => before + 1)
    }
    window.addEventListener('lumetra:media-required', open)
    return () => window.removeEventListener('lumetra:media-required', open)
  }, [])

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new round asks again
  useEffect(() => {
    if (!isOpen) return
    const end = new AbortController()
    const { signal } = end
    const follow = async () => {
      while (!signal.aborted) {
        const now = await readMediaTools(request, signal)
        if (signal.aborted) return
        setTools(now)
        if (now.ready || now.status === 'error' || now.status === 'missing') return
        await rest(1000, signal)
      }
    }
    follow().catch(failure => {
      if (!signal.aborted) setError(messageOf(failure, '无法读取媒体工具进度'))
    })
    return () => end.abort()
  }, [isOpen, round, request])

  if (!isOpen) return null

  const retry = async () => {
    setBusy(true)
    setError('')
    try {
      setTools(await downloadMediaTools(request))
      setRound(before => before + 1)
    } catch (failure) {
      setError(messageOf(failure, '媒体工具下载失败'))
    }
    setBusy(false)
  }
  const isUnderWay = tools !== undefined && isLoading(tools)
  const mayRetry = !tools || tools.status === 'error' || tools.status === 'missing' || error !== ''
  const close = () => setOpen(false)
  return (
    <Modal label="音视频工具" className="media-tools" onClose={close}>
      <h2 className="panel-title">音视频工具</h2>
      <p className="num" role="status" aria-live="polite">
        {textOf(tools)}
      </p>
      {isUnderWay && (
        <progress aria-label="音视频工具下载进度" value={percentOf(tools)} max={100} />
      )}
      <ErrorLine>{error || tools?.error}</ErrorLine>
      <footer>
        {mayRetry && (
          <Button kind="seal" busy={isBusy} onClick={retry}>
            {isBusy ? '正在重试…' : '重试下载'}
          </Button>
        )}
        <Button kind="outline" onClick={close}>
          {isUnderWay ? '后台下载' : '知道了'}
        </Button>
      </footer>
    </Modal>
  )
}
