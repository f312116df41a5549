import { Download, Trash2, X } from 'lucide-react'
import { useState } from 'react'
import { withAdvice } from '../../api/advice'
import { type HistoryEntry, type HistoryFile, historyFileUrl } from '../../api/history'
import { withEnding } from '../../host/export-links'
import { cutText } from '../../model/text'
import { Button, IconButton } from '../../ui/Button'
import { ConfirmDeletion } from '../../ui/Confirm'
import { ErrorLine } from '../../ui/Field'
import { Film } from '../../ui/Film'
import { Icon } from '../../ui/Icon'
import { Modal } from '../../ui/Modal'
import { updatedAt } from '../library/updated-at'
import { fileNameOf, isVideo, outputsOf, statusLabels, timeOf, titleOf } from './entries'
import { PendingDownloads } from './PendingDownloads'

interface Props {
  entry: HistoryEntry
  request: typeof fetch
  /** A result has arrived that was missing. */
  onFetched: () => Promise<void>
  onDelete: () => Promise<void>
  onClose: () => void
}

/** A generation with its results, and how it was ordered. */
export function Record({ entry, request, onFetched, onDelete, onClose }: Props) {
  const [isDeleting, setDeleting] = useState(false)
  const { modelName, modelId, status, prompt, errorMessage, mainRefusal } = entry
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
                <Result file={file} name={fileNameOf(entry)} />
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
            {mainRefusal && outputs.length > 0 && (
              <div>
                <dt>线路</dt>
                <dd title={`主用 API：${mainRefusal}`}>由备用 API 完成</dd>
              </div>
            )}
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
          <PendingDownloads generationId={entry.id} request={request} onFetched={onFetched} />
          <Button className="delete-record" icon={Trash2} onClick={() => setDeleting(true)}>
            删除记录
          </Button>
        </div>
      </div>
      {isDeleting && (
        <ConfirmDeletion
          question={`确定删除「${shortTitle(entry)}」吗？它的图片和视频会一起永久删除，还没有下载的也无法再取回。`}
          onDelete={onDelete}
          onClose={() => setDeleting(false)}
        />
      )}
    </Modal>
  )
}

function shortTitle(entry: HistoryEntry): string {
  const title = titleOf(entry).trim()
  const short = cutText(title, 40)
  return short === title ? title : `${short}…`
}

/** Its file gets the name without an ending: by its id nobody would find it again. */
function Result({ file, name }: { file: HistoryFile; name: string }) {
  const url = historyFileUrl(file.id)
  const { width, height, mimeType } = file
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
        <a
          className="btn"
          href={historyFileUrl(file.id, { download: true })}
          // A prompt may end like a file of another type.
          download={name + withEnding('', mimeType)}
        >
          <Icon of={Download} />
          下载结果
        </a>
      </figcaption>
    </figure>
  )
}
