import { useEffect, useState } from 'react'
import { diagnosticUrl, type JobDiagnostics, readDiagnostics } from '../api/board'
import type { Id } from '../model/types'

interface Props {
  request: typeof fetch
  canvasId: Id
  requestId: Id
}

/** What an edit has sent to the model, and what came back before it was put into the picture. */
export function Diagnostics({ request, canvasId, requestId }: Props) {
  const [found, setFound] = useState<JobDiagnostics | 'reading' | 'failed'>('reading')
  useEffect(() => {
    const left = new AbortController()
    const show = (state: typeof found) => {
      if (!left.signal.aborted) setFound(state)
    }
    show('reading')
    readDiagnostics(request, canvasId, requestId, left.signal).then(show, () => show('failed'))
    return () => left.abort()
  }, [request, canvasId, requestId])

  const urlOf = (kind: keyof JobDiagnostics) => diagnosticUrl(canvasId, requestId, kind)
  return (
    <section className="board-diagnostics" aria-label="精准编辑诊断图">
      <h3>精准编辑诊断</h3>
      {found === 'reading' && <p className="muted">正在读取诊断图…</p>}
      {found === 'failed' && <p className="muted">诊断状态暂不可用</p>}
      {typeof found === 'object' && (
        <>
          {found.sent ? (
            <Kept url={urlOf('sent')} alt="精准编辑实际发送图" caption="实际发送图" />
          ) : (
            <p className="muted">实际发送图：该任务未保存</p>
          )}
          {found.returned ? (
            <Kept
              url={urlOf('returned')}
              alt="模型原始回图"
              caption="模型回图（本站收到，拼回前）"
            />
          ) : (
            <p className="muted">模型回图（本站收到，拼回前）：不可用</p>
          )}
        </>
      )}
    </section>
  )
}

function Kept({ url, alt, caption }: { url: string; alt: string; caption: string }) {
  return (
    <figure>
      <a href={url} target="_blank" rel="noreferrer">
        <img src={url} alt={alt} loading="lazy" />
      </a>
      <figcaption className="muted">{caption}</figcaption>
    </figure>
  )
}
