import { Trash2 } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { useStore } from 'zustand'
import { useEditor } from '../../canvas/editor'
import type { LocalMode } from '../../model/edits/drafts'
import { Button, IconButton } from '../../ui/Button'
import { Confirm } from '../../ui/Confirm'
import { ErrorLine } from '../../ui/Field'
import { takesKeys } from '../../ui/keys'
import { TextArea } from '../../ui/TextField'
import { useActions } from '../../ui/use-actions'
import { Order } from '../room/Order'
import { Room } from '../room/Room'
import { ViewBar } from '../room/ViewBar'
import { PictureSurface } from '../surface/PictureSurface'
import type { Surface } from '../surface/surface'
import type { SurfaceTask } from '../surface/task'
import { type BenchProps, titles } from './bench'
import { ModelChoice } from './ModelChoice'
import { taskOfDraft } from './order-edit'
import { PreviewActs } from './PreviewActs'
import { PreviewStatus } from './PreviewStatus'
import type { EditDrafting } from './use-edit-draft'
import { useEditModel } from './use-edit-model'
import type { Preview } from './use-preview'
import './workbench.css'

const words = {
  annotate: {
    room: '图像编辑工作台',
    hint: '添加编号标记',
    act: '生成修改',
    placeholder: '补充所有标记的修改要求…',
    undone: '标记',
  },
  erase: {
    room: '擦除物体工作台',
    hint: '选择要擦除的区域',
    act: '开始擦除',
    placeholder: '描述擦除后如何补全背景…',
    undone: '选区',
  },
}

interface Props extends BenchProps {
  mode: LocalMode
  surface: Surface
  task: SurfaceTask
  drafting: EditDrafting
  preview: Preview
  /** Something was selected or marked. */
  isReady: boolean
  onClear: () => void
  /** A key that is a tool's; true when it was. */
  onToolKey?: (key: string) => boolean
  /** What went wrong with the drawing. */
  error?: string
  /** Over the picture, moving with it. */
  overPicture?: ReactNode
  /** In the first row of the order. */
  settings?: ReactNode
  /** Tools on the left, what there is on the right. */
  children?: ReactNode
}

/** The room in which a part of a picture is edited: what both ways of pointing at that part share. */
export function LocalBench(props: Props) {
  const { node, assetId, mode, isPreview, surface, task, drafting, preview, isReady } = props
  const editor = useEditor()
  const { draft, undo, redo, canUndo, canRedo } = drafting
  const choice = useEditModel(node, mode, preview.task?.model)
  const isDrawing = useStore(surface.state, state => state.isDrawing)
  const actions = useActions()
  const { busy, error, run } = actions
  const [isWriting, setWriting] = useState(isPreview || mode === 'annotate')
  const [isAsking, setAsking] = useState(false)
  const text = words[mode]
  const isBusy = busy.size > 0
  const isRunning = preview.progress !== undefined
  const mayOrder = choice.ordered !== undefined && isReady && !isDrawing && !isRunning
  const hasWords = draft.description.trim() !== '' || draft.annotations.some(({ note }) => note)

  const close = () => editor.close(node.id)
  const leave = async () => {
    if (isBusy) return
    if (await drafting.keep()) close()
    else setAsking(true)
  }
  const order = () =>
    run(
      'order',
      async () => {
        // Why the draft is not stored stands above the order.
        if (!choice.ordered || !(await drafting.keep())) return
        const drawing = taskOfDraft(editor, mode, draft, choice.ordered, isPreview)
        const ordered = await editor.session.countUnsaved(drawing)
        if (isPreview) {
          if (!(await preview.replace(ordered))) return
        } else if (!(await editor.edits.start(node.id, ordered))) {
          throw new Error('任务尚未保存，请重试')
        }
        close()
      },
      '提交失败',
    )
  const pressKey = (event: React.KeyboardEvent) => {
    const key = event.key.toLowerCase()
    const isCommand = event.ctrlKey || event.metaKey
    if (isCommand && key === 'enter') {
      event.preventDefault()
      if (mayOrder && hasWords && !isBusy && !preview.task) order()
      return
    }
    if (takesKeys(event.target) || event.altKey) return
    if (isCommand && (key === 'z' || key === 'y')) {
      event.preventDefault()
      if (isDrawing) return
      if (key === 'z' && !event.shiftKey) undo()
      else redo()
    } else if (!isCommand && props.onToolKey?.(key)) event.preventDefault()
  }

  const message = error || drafting.error || props.error || preview.failure
  const missing = !choice.model && '请先在“模型与服务”中启用图片编辑模型'
  const request = (isWriting || message || missing) && (
    <section className="bench-request">
      {isWriting && (
        <TextArea
          aria-label="局部编辑要求"
          placeholder={text.placeholder}
          maxLength={6400}
          value={draft.description}
          onChange={event => drafting.setDescription(event.target.value)}
        />
      )}
      <ErrorLine>{message || missing}</ErrorLine>
    </section>
  )
  const orderButton = (label: string, kind: 'seal' | 'outline' | 'word') => (
    <Button kind={kind} busy={busy.has('order')} disabled={!mayOrder || !hasWords} onClick={order}>
      {busy.has('order') ? '提交中…' : label}
    </Button>
  )
  return (
    <Room
      label={text.room}
      title={titles[mode]}
      status={<PreviewStatus preview={preview} draft={draft} hint={text.hint} />}
      onClose={leave}
      onKey={pressKey}
    >
      <PictureSurface
        surface={surface}
        task={task}
        url={editor.assetUrl((preview.isShown && preview.result?.assetId) || assetId)}
      >
        {props.overPicture}
      </PictureSurface>
      {props.children}
      <ViewBar
        surface={surface}
        zoomLabel="图片缩放比例"
        undo={{ label: `撤销${text.undone}`, disabled: isDrawing || !canUndo, onClick: undo }}
        redo={{ label: `重做${text.undone}`, disabled: isDrawing || !canRedo, onClick: redo }}
      >
        <IconButton
          icon={Trash2}
          label={`清空${text.undone}`}
          disabled={isDrawing || !isReady}
          onClick={props.onClear}
        />
      </ViewBar>
      <Order isWide={isPreview} request={request} heading={props.settings}>
        <ModelChoice mode={mode} choice={choice} disabled={isBusy || isRunning} />
        {choice.price && <span className="secondary num">{choice.price}</span>}
        {mode === 'erase' && !isPreview && (
          <Button aria-expanded={isWriting} onClick={() => setWriting(!isWriting)}>
            {isWriting ? '收起要求' : '补充要求'}
          </Button>
        )}
        {preview.result && (
          <Button onClick={preview.toggle}>{preview.isShown ? '对比原图' : '查看结果'}</Button>
        )}
        <span className="gap" />
        <Button disabled={isBusy} onClick={leave}>
          返回画布
        </Button>
        {isPreview ? (
          <PreviewActs
            preview={preview}
            orderButton={orderButton}
            actions={actions}
            onDone={close}
          />
        ) : (
          orderButton(text.act, 'seal')
        )}
      </Order>
      {isAsking && (
        <Confirm
          question="草稿保存失败，仍要放弃本次修改并返回画布吗？"
          action="放弃修改"
          onConfirm={close}
          onClose={() => setAsking(false)}
        />
      )}
    </Room>
  )
}
