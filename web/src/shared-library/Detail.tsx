import { CircleAlert } from 'lucide-react'
import { useEffect, useState } from 'react'
import {
  importAsCanvas,
  importIntoCanvas,
  type ReadTemplate,
  readOnlyRequest,
  readTemplate,
  templateAssetUrl,
  unfitTemplate,
} from '../api/library'
import { messageOf } from '../api/request'
import { addTemplate } from '../canvas/commands/templates'
import type { Editor } from '../canvas/editor'
import { canvasAddress } from '../host/addresses'
import { router } from '../host/router'
import {
  deleteBlockReason,
  isWholeCanvas,
  kindLabel,
  type SharedItem,
} from '../model/library/items'
import { CanvasPreview } from '../stage/CanvasPreview'
import { Button } from '../ui/Button'
import { FaultBoundary } from '../ui/FaultBoundary'
import { Icon } from '../ui/Icon'
import { RegisterMark } from '../ui/RegisterMark'
import type { Actions } from '../ui/use-actions'
import { FullCover } from './Cover'
import './detail.css'
import { Foot } from './Foot'

interface Props {
  item: SharedItem
  request: typeof fetch
  actions: Actions
  /** The canvas that takes the item. */
  editor?: Editor
  onDelete: () => void
  /** It was taken. */
  onClose: () => void
}

/** One item, as large as the dialog allows. */
export function Detail({ item, request, actions, editor, onDelete, onClose }: Props) {
  const isTemplate = item.kind === 'template'
  const [look, setLook] = useState<Look>(isTemplate ? 'waiting' : 'shown')
  const [missingModels, setMissingModels] = useState<string[]>([])
  const { run, busy } = actions
  const reason = deleteBlockReason(item)

  const openAsCanvas = async () => {
    const canvasId = await importAsCanvas(request, item.id)
    onClose()
    router.push(`${canvasAddress(canvasId)}&fit=1`)
  }
  const insert = async ({ session }: Editor) => {
    const canvasId = await session.ensureCanvas()
    if (!canvasId) throw new Error('无法创建画布')
    await addTemplate(editor as Editor, await importIntoCanvas(request, canvasId, item.id))
    onClose()
  }
  const copy = async () => {
    await navigator.clipboard.writeText(item.prompt ?? '')
    return '已复制提示词'
  }

  return (
    <>
      <div className="library-detail">
        {isTemplate ? (
          <Template
            item={item}
            request={request}
            onLook={(next, template) => {
              setLook(next)
              setMissingModels(template?.missingModels ?? [])
            }}
          />
        ) : (
          <FullCover item={item} />
        )}
      </div>
      {missingModels.length > 0 && (
        <p className="library-missing" role="status">
          <Icon of={CircleAlert} />
          本机没有可用的模型 {missingModels.join('、')}
          ，相关节点会改用同系列的其他模型，没有时请在卡片上另选。
        </p>
      )}
      <Foot
        actions={actions}
        note={[kindLabel(item), item.author, ...item.tags].join(' · ')}
        isPlain
      >
        {reason ? (
          <span className="muted">{reason}</span>
        ) : (
          <Button disabled={busy.size > 0} onClick={onDelete}>
            从共享库删除
          </Button>
        )}
        {item.prompt && (
          <Button kind="outline" onClick={() => run('copy', copy)}>
            复制提示词
          </Button>
        )}
        {(editor || isWholeCanvas(item)) && look !== 'failed' && (
          <Button
            kind="seal"
            busy={busy.has('import')}
            disabled={look === 'waiting'}
            onClick={() =>
              run('import', () =>
                isWholeCanvas(item) || !editor
                  ? openAsCanvas()
                  : editor.session.countUnsaved(insert(editor)),
              )
            }
          >
            {isWholeCanvas(item) ? '用模板新建画布' : '插入当前画布'}
          </Button>
        )}
      </Foot>
    </>
  )
}

/** How far the preview has come. What cannot be looked at is not taken either. */
type Look = 'waiting' | 'shown' | 'failed'

interface TemplateProps {
  item: SharedItem
  request: typeof fetch
  onLook: (look: Look, template?: ReadTemplate) => void
}

/** The canvas in a template, only to look at. */
function Template({ item, request, onLook }: TemplateProps) {
  const [template, setTemplate] = useState<ReadTemplate>()
  const [error, setError] = useState('')
  const [readOnly] = useState(() => readOnlyRequest(request))
  const show = (next?: ReadTemplate, message = '') => {
    setTemplate(next)
    setError(message)
    onLook(next ? 'shown' : message ? 'failed' : 'waiting', next)
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: once, and again when an error was put aside
  useEffect(() => {
    if (template || error) return
    const ended = new AbortController()
    readTemplate(request, item.id, ended.signal).then(show, failure => {
      if (!ended.signal.aborted) show(undefined, messageOf(failure, '共享资源库暂时不可用'))
    })
    return () => ended.abort()
  }, [request, item.id, error])

  if (template) {
    return (
      <div className="library-stage">
        <FaultBoundary fallback={null} onFault={() => show(undefined, unfitTemplate)}>
          <CanvasPreview
            graph={template.graph}
            background={item.background}
            request={readOnly}
            assetUrl={templateAssetUrl}
          />
        </FaultBoundary>
      </div>
    )
  }
  return (
    <div className="library-stage is-waiting">
      <RegisterMark />
      <p role={error ? 'alert' : 'status'}>{error || '正在打开画布…'}</p>
      {error && (
        <Button kind="outline" onClick={() => show()}>
          重新加载
        </Button>
      )}
    </div>
  )
}
