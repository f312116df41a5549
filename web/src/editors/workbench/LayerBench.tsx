import { useState } from 'react'
import { uploadFile } from '../../canvas/commands/upload'
import { adoptImage, keepLayers, layerCards, spreadLayers } from '../../canvas/commands/workbench'
import { useEditor } from '../../canvas/editor'
import { focusNodes } from '../../canvas/view-commands'
import { shownLayers, topFirst } from '../../model/edits/layers'
import { capabilityProfile } from '../../model/models/capabilities'
import { dataNumber } from '../../model/nodes/node-data'
import type { ImageLayer, ImageLayerStack } from '../../model/types'
import { pngFile, readFile } from '../../runs/picture-files'
import { workOnPicture } from '../../runs/picture-work'
import { Button } from '../../ui/Button'
import { ErrorLine } from '../../ui/Field'
import { useActions } from '../../ui/use-actions'
import { Order } from '../room/Order'
import { Room } from '../room/Room'
import { ViewBar } from '../room/ViewBar'
import { PictureSurface } from '../surface/PictureSurface'
import { createSurface } from '../surface/surface'
import { copyWidth, type SurfaceTask } from '../surface/task'
import { type BenchProps, titles, wheelGrowth } from './bench'
import { LayerList } from './LayerList'
import { ModelChoice } from './ModelChoice'
import { newTask } from './order-edit'
import { useEditModel } from './use-edit-model'
import './workbench.css'

const listWidth = 296
const defaultLayers = 30

const words = {
  layers: {
    missing: '请先启用支持拆层的 Seedream 模型。',
    act: '拆分图层',
    again: '重新拆层',
  },
  'remove-bg': {
    missing: '请先启用支持透明背景的模型',
    act: '去除背景',
    again: '重新去背景',
  },
}

/** Takes a whole picture apart, or off its ground, and shows what came of it. */
export function LayerBench({ node, assetId, picture, mode: wanted }: BenchProps) {
  const editor = useEditor()
  const mode = wanted === 'layers' ? wanted : 'remove-bg'
  const isLayers = mode === 'layers'
  const [surface] = useState(createSurface)
  const choice = useEditModel(node, mode)
  const { busy, error, run, fail } = useActions()
  const stored = node.imageLayerStack
  const stack = isLayers && stored?.sourceAssetId === assetId ? stored : undefined
  const cutOut = node.imageWorkbenchPreview
  const result = !isLayers && cutOut?.sourceAssetId === assetId ? cutOut : undefined
  const hasResult = stack !== undefined || result !== undefined
  const isBusy = busy.size > 0
  const text = words[mode]
  const cards = layerCards(editor, node)

  const close = () => {
    if (!isBusy) editor.close(node.id)
  }
  const order = () =>
    run(
      'order',
      async () => {
        if (!choice.model || !choice.ordered) return
        const task = await newTask(editor, mode, assetId, picture, choice.ordered)
        const most = capabilityProfile(choice.model).maxLayers + 1
        const layers = Math.max(2, dataNumber(node, 'layerMaxImages') ?? defaultLayers)
        const ordered = isLayers ? { ...task, layerMaxImages: Math.min(most, layers) } : task
        if (!(await editor.edits.start(node.id, ordered))) throw new Error('任务尚未保存，请重试')
        editor.close(node.id)
      },
      '提交失败',
    )
  /** Closes when the canvas holds the result. */
  const adopt = (name: string, take: () => Promise<boolean>, unkept: string, failure: string) =>
    run(
      name,
      async () => {
        if (!(await take())) throw new Error(unkept)
        editor.close(node.id)
      },
      failure,
    )
  /** The next change need not wait until this one is stored. */
  const change = async (items: ImageLayer[]) => {
    if (stack && !(await keepLayers(editor, node.id, { ...stack, items }))) {
      fail('拆层结果尚未保存，请重试')
    }
  }
  const merge = async ({ items, ...size }: ImageLayerStack): Promise<boolean> => {
    const layers = shownLayers(items).map(layer =>
      readFile(editor.request, editor.assetUrl(layer.assetId), '图层预览失败'),
    )
    const merged = await workOnPicture('flatten', [await Promise.all(layers), size])
    const { assetId: id } = await uploadFile(editor, pngFile(merged, 'layer-stack.png'))
    return adoptImage(editor, node.id, id, size, '拆层合并')
  }
  const locate = () => {
    editor.close(node.id)
    editor.select(cards)
    focusNodes(editor, cards)
  }

  const shown = stack
    ? topFirst(stack.items)
        .filter(({ visible }) => visible)
        .reverse()
        .map(layer => layer.assetId)
    : [result?.assetId ?? assetId]
  const [lowest, ...above] = shown.map(id => editor.assetUrl(id, { width: copyWidth }))
  const task: SurfaceTask = {
    picture,
    listWidth: stack && listWidth,
    rightMoves: true,
    wheelGrowth,
  }
  const hint = isLayers
    ? `${picture.width} × ${picture.height}`
    : result
      ? '透明背景预览 · 尚未采用'
      : '去除背景并保留透明通道'
  const { price } = choice
  const explanation =
    choice.model &&
    (hasResult
      ? `${text.again}会再次付费${price ? `，${price}` : ''}`
      : isLayers && '选择支持拆层的模型，将原图拆成可独立编辑的透明图层。')
  return (
    <Room label="图像编辑工作台" title={titles[mode]} status={hint} onClose={close}>
      <PictureSurface surface={surface} task={task} url={lowest} isSeeThrough={hasResult}>
        {above.map((url, i) => (
          <img
            key={shown[i + 1]}
            className="bench-layer"
            src={url}
            alt=""
            draggable={false}
            onError={() => fail('图层预览失败')}
          />
        ))}
      </PictureSurface>
      {stack && <LayerList layers={stack.items} onChange={change} onError={fail} />}
      <ViewBar surface={surface} zoomLabel="图片缩放比例" />
      <Order isWide heading={explanation && <span>{explanation}</span>}>
        <ModelChoice mode={mode} choice={choice} disabled={isBusy} />
        {!hasResult && price && <span className="secondary num">{price}</span>}
        {hasResult && choice.model && (
          <Button busy={busy.has('order')} onClick={order}>
            {text.again}
          </Button>
        )}
        <ErrorLine>{error || (!choice.model && text.missing)}</ErrorLine>
        <span className="gap" />
        <Button disabled={isBusy} onClick={close}>
          返回画布
        </Button>
        {stack && (
          <>
            <Button
              kind="outline"
              busy={busy.has('merge')}
              onClick={() => adopt('merge', () => merge(stack), '合并结果尚未采用', '合成失败')}
            >
              合并为单张图采用
            </Button>
            {cards.length > 0 ? (
              <Button kind="seal" onClick={locate}>
                定位图层组
              </Button>
            ) : (
              <Button
                kind="seal"
                busy={busy.has('spread')}
                onClick={() =>
                  adopt(
                    'spread',
                    () => spreadLayers(editor, node.id, stack),
                    '图层组尚未保存，请重试',
                    '无法展开图层',
                  )
                }
              >
                展开为画布图层组
              </Button>
            )}
          </>
        )}
        {result && (
          <Button
            kind="seal"
            busy={busy.has('adopt')}
            onClick={() =>
              adopt(
                'adopt',
                () =>
                  adoptImage(
                    editor,
                    node.id,
                    result.assetId,
                    result,
                    '去背景结果',
                    'imageWorkbenchPreview',
                  ),
                '结果尚未采用，请重试',
                '保存失败',
              )
            }
          >
            采用透明图
          </Button>
        )}
        {!hasResult && (
          <Button kind="seal" busy={busy.has('order')} disabled={!choice.model} onClick={order}>
            {busy.has('order') ? '提交中…' : text.act}
          </Button>
        )}
      </Order>
    </Room>
  )
}
