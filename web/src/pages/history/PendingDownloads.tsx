import { ExternalLink } from 'lucide-react'
import { useCallback, useEffect, useState } from 'react'
import { fetchPendingDownload, readPendingDownloads } from '../../api/history'
import { saveFile } from '../../host/save-file'
import type { Id } from '../../model/types'
import { Button } from '../../ui/Button'
import { ErrorLine } from '../../ui/Field'
import { Icon } from '../../ui/Icon'
import { useActions } from '../../ui/use-actions'

/** Pictures that were paid for and made, but never arrived. Fetching them orders nothing. */
export function PendingDownloads({
  generationId,
  request,
  onFetched,
}: {
  generationId: Id
  request: typeof fetch
  onFetched: () => Promise<void>
}) {
  const [urls, setUrls] = useState<string[]>([])
  const { busy, error, done, run } = useActions()

  const read = useCallback(
    () => readPendingDownloads(request, generationId).then(setUrls, () => setUrls([])),
    [request, generationId],
  )
  useEffect(() => {
    read()
  }, [read])

  const retry = (index: number) =>
    run(
      String(index),
      async () => {
        const picture = await fetchPendingDownload(request, generationId, index)
        const type = picture.type.split(';')[0].split('/')[1] || 'png'
        const isSaved = await saveFile(picture, `recovered-${index + 1}.${type}`)
        await Promise.all([read(), onFetched()])
        return isSaved
          ? '图片已加入这条记录，并下载到本机。'
          : '图片已加入这条记录，没有下载到本机。'
      },
      '下载失败，请稍后重试。',
    )

  if (urls.length === 0 && !done && !error) return null
  return (
    <section className="pending-downloads">
      {urls.length > 0 && (
        <>
          <h3>图片已生成，等待下载</h3>
          <p>仅下载已生成的原图，不重新生图。上游链接可能过期，请尽早保存。</p>
        </>
      )}
      <ul>
        {urls.map((url, index) => {
          const isBusy = busy.has(String(index))
          return (
            <li key={url}>
              <Button
                kind={index || isBusy ? 'outline' : 'seal'}
                busy={isBusy}
                disabled={busy.size > 0 && !isBusy}
                onClick={() => retry(index)}
              >
                {isBusy ? '下载中…' : `重试下载图片 ${index + 1}`}
              </Button>
              <a className="btn" href={url} target="_blank" rel="noreferrer">
                打开原图
                <Icon of={ExternalLink} />
              </a>
            </li>
          )
        })}
      </ul>
      <ErrorLine>{error}</ErrorLine>
      <p role="status">{done}</p>
    </section>
  )
}
