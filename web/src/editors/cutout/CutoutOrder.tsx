import { Undo2 } from 'lucide-react'
import { useState } from 'react'
import { useStore } from 'zustand'
import { messageOf } from '../../api/request'
import { cutoutRefusal, takeBackPoint } from '../../canvas/commands/cutout'
import { useEditor } from '../../canvas/editor'
import type { EditorProps } from '../../canvas/open'
import { type ImageEditTask, nothingSelected, taskModel } from '../../model/edits/tasks'
import { cutoutMode } from '../../model/models/capabilities'
import { modelOnCanvas } from '../../model/models/traits'
import { newId } from '../../model/new-id'
import { expectedPrice } from '../../model/price'
import { useGraph } from '../../store/use-session'
import { Button } from '../../ui/Button'
import { ErrorLine } from '../../ui/Field'
import { isComposing } from '../../ui/keys'
import { contained, Portal } from '../../ui/Portal'
import { Select } from '../../ui/Select'
import { Order } from '../room/Order'

/** What is ordered while the user points at what is kept of a picture. Marks for the assistant have no order here. */
export function CutoutOrder(props: EditorProps<'points'>) {
  return props.kind === 'cutout' ? <Cutout {...props} /> : null
}

const failure = '未能提交抠图，请重试'

function Cutout({ node, assetId, points = [], finish }: EditorProps<'points'>) {
  const editor = useEditor()
  const { models: all, modelDefaults } = useStore(editor.catalog.state)
  const picture = useStore(editor.measures.state, ({ pictures }) => pictures.get(assetId))
  const models = all.filter(model => modelOnCanvas(model) && cutoutMode(model))
  const [chosen, choose] = useState<string>()
  const [subject, setSubject] = useState('')
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState('')
  const model =
    models.find(({ id }) => id === chosen) ??
    models.find(({ id }) => id === modelDefaults.image) ??
    models[0]
  const ordered = model && taskModel(model)
  const price = ordered && expectedPrice(model, ordered.defaultResolution)

  // Another picture of the card may lie on top by now, and nothing here shows the one that was chosen.
  const refusal = useGraph(editor.session, () => cutoutRefusal(editor, node.id, assetId))
  const fault = refusal ?? error

  const start = async () => {
    if (!ordered || !picture || refusal) return
    setBusy(true)
    setError('')
    try {
      const canvasId = await editor.session.ensureCanvas()
      const task: ImageEditTask = {
        mode: 'remove-bg',
        requestId: newId(),
        startedAt: Date.now(),
        canvasId: canvasId ?? '',
        assetId,
        width: picture.width,
        height: picture.height,
        model: ordered,
        maskAssetId: '',
        featherPercent: 0,
        selection: nothingSelected,
        description: '',
        cutoutSubject: subject.trim(),
        annotations: points.map(({ x, y }, i) => ({ id: newId(), index: i + 1, x, y, note: '' })),
      }
      if (!(await editor.edits.start(node.id, task))) throw new Error(failure)
      finish()
    } catch (reason) {
      setError(messageOf(reason, failure))
      setBusy(false)
    }
  }

  const hasPoints = points.length > 0
  return (
    <Portal>
      <div
        role="dialog"
        aria-label="画布抠图"
        {...contained}
        onKeyDown={event => {
          event.stopPropagation()
          if (event.key === 'Escape' && !event.defaultPrevented && !isComposing(event)) finish()
        }}
      >
        <Order
          heading={
            <label className="order-words">
              要保留的主体
              <input
                type="text"
                data-point-words=""
                autoComplete="off"
                spellCheck={false}
                maxLength={500}
                placeholder={
                  hasPoints ? '补充要保留的细节（可选）' : '点选或描述要保留的主体，留空自动识别'
                }
                value={subject}
                onChange={event => setSubject(event.target.value)}
              />
            </label>
          }
        >
          {model && (
            <Select
              look="plain"
              label="抠图模型"
              preferAbove
              minWidth={280}
              options={models.map(item => ({
                value: item.id,
                label: `${item.label ?? item.id}${cutoutMode(item) === 'mask' ? ' · 蒙版' : ''}`,
              }))}
              value={model.id}
              onChange={choose}
            />
          )}
          {model && !fault && <span className="secondary num">{price ?? '按模型计费'}</span>}
          {hasPoints && (
            <Button
              icon={Undo2}
              className="num"
              title="撤销上一个点"
              disabled={isBusy}
              onClick={() => takeBackPoint(editor)}
            >
              {points.length} 个点
            </Button>
          )}
          <ErrorLine>{model ? fault : '请先启用支持抠图的图片模型'}</ErrorLine>
          <span className="gap" />
          <Button onClick={finish}>取消</Button>
          <Button kind="seal" busy={isBusy} disabled={!model || !picture} onClick={start}>
            {isBusy ? '提交中…' : '开始抠图'}
          </Button>
        </Order>
      </div>
    </Portal>
  )
}
