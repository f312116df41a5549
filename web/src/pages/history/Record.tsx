import { Download, X } from 'lucide-react'
import { withAdvice } from '../../api/advice'
import { type HistoryEntry, type HistoryFile, historyFileUrl } from '../../api/history'
import { IconButton } from '../../ui/Button'
import { ErrorLine } from '../../ui/Field'
import { Film } from '../../ui/Film'
import { Icon } from '../../ui/Icon'
import { Modal } from '../../ui/Modal'
import { updatedAt } from '../library/updated-at'
import { isVideo, outputsOf, statusLabels, timeOf } from './entries'
import { PendingDownloads } from './PendingDownloads'

interface Props {
  entry: HistoryEntry
  request: typeof fetch
  onClose: () => void
}

/** A generation with its results, and how it was ordered. */
export function Record({ entry, request, onClose }: Props) {
  const { modelName, modelId, status, prompt, errorMessage } = entry
  const outputs = outputsOf(entry)
  return (
    <Modal label="生成记录" className="record" onClose={onClose}>
      <header>
        <h2 className="panel-title">生成记录</h2>
        <IconButton icon={X} size={20} label="关闭记录预览" onClick={onClose} />
      </header>
      <div className={outputs.length ? 'record-body' : 'record-body is-empty'}>
        {outputs.length > 0 && (
          <ul className={outputs.length > 1 ? 'results is-many' : 'results'}>
            {outputs.map(file => (
              <li key={file.id}>
                <Result file={file} />
              </li>
            ))}
          </ul>
        )}
        <div className="record-ticket">
          <dl>
            <div>
              <dt>模型</dt>
              <dd className="num">{modelName || modelId}</dd>
            </div>
            <div>
              <dt>状态</dt>
              <dd data-status={status}>{statusLabels[status] ?? status}</dd>
            </div>
            <div>
              <dt>时间</dt>
              <dd className="num">{updatedAt(timeOf(entry))}</dd>
            </div>
            <div className="is-prompt">
              <dt>提示词</dt>
              <dd className={prompt ? undefined : 'secondary'}>{prompt || '无提示词'}</dd>
            </div>
          </dl>
          <ErrorLine>{errorMessage && withAdvice(errorMessage)}</ErrorLine>
          <PendingDownloads generationId={entry.id} request={request} />
        </div>
      </div>
    </Modal>
  )
}

function Result({ file }: { file: HistoryFile }) {
  const url = historyFileUrl(file.id)
  const { width, height } = file
  return (
    <figure>
      {isVideo(file) ? (
        <Film src={url} controls preload="metadata" />
      ) : (
        <div className="result">
          <img src={url} alt="生成结果" width={width} height={height} />
        </div>
      )}
      <figcaption>
        <span className="num">{width && height ? `${width} × ${height}` : ''}</span>
        <a className="btn" href={historyFileUrl(file.id, { download: true })} download>
          <Icon of={Download} />
          下载结果
        </a>
      </figcaption>
    </figure>
  )
}
