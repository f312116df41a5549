import { openTool } from '../../canvas/commands/cards'
import { beginCutout } from '../../canvas/commands/cutout'
import { expandPicture } from '../../canvas/commands/expand'
import { extractImagePrompt } from '../../canvas/commands/extract-prompt'
import { repeatEdit } from '../../canvas/commands/let-go'
import { openLeftEdit, openWorkbench } from '../../canvas/commands/workbench'
import type { Editor } from '../../canvas/editor'
import type { PointSetting } from '../../canvas/open'
import { leftEdit } from '../../model/edits/drafts'
import { dataText } from '../../model/nodes/node-data'
import type { DataflowNode, Id } from '../../model/types'
import { type Backdrop, nextBackdrop } from './backdrop'
import { repeatLabel } from './repeat-label'

/** A picture card as its words see it. */
export interface PictureOnCard {
  node: DataflowNode
  /** The picture on top. */
  assetId: Id
  /** What it can be compared with. */
  pair?: [Id, Id]
  isCompared: boolean
  setting?: PointSetting
  /** This window waits for something on this card. */
  isBusy: boolean
  /** Seen through a picture that was cut out. */
  backdrop?: Backdrop
  setBackdrop(backdrop: Backdrop): void
}

interface Word {
  /** Nothing where the word has no meaning. */
  label: string | ((picture: PictureOnCard, editor: Editor) => string | false | undefined)
  title?: string
  act(editor: Editor, picture: PictureOnCard): void
  isDisabled?(picture: PictureOnCard): boolean
}

/** Whether the card only shows the picture so far. */
export const isPreview = ({ node }: PictureOnCard) => node.data?.localImagePendingAdoption === true

/** What can be done with the picture on a card, as words below it. An editor adds its line when it is built. */
export const pictureWords: readonly Word[] = [
  {
    label: ({ pair, isCompared }) => pair && (isCompared ? '退出对比' : '划像对比'),
    act: (editor, { node, assetId, isCompared }) =>
      isCompared ? editor.close(node.id) : editor.open({ what: 'compare', id: node.id, assetId }),
  },
  {
    label: ({ setting }) => setting && '完成标记',
    act: (_, { setting }) => setting?.finish(),
  },
  {
    label: '局部修改',
    act: (editor, { node, assetId }) => editor.assistant?.mark(node.id, assetId),
  },
  {
    label: '加入对话',
    act: (editor, { node, assetId }) => editor.assistant?.discuss(node.id, assetId),
  },
  {
    label: picture =>
      (isPreview(picture) || leftEdit(picture.node, picture.assetId) !== undefined) && '局部编辑',
    act: (editor, { node, assetId }) => openLeftEdit(editor, node.id, assetId),
  },
  {
    label: picture =>
      !isPreview(picture) && (picture.node.kind === 'image-expand' ? '继续扩图' : '扩图'),
    act: (editor, { node }) => expandPicture(editor, node.id),
  },
  {
    label: '裁剪',
    act: (editor, { node, assetId }) => editor.open({ what: 'crop', id: node.id, assetId }),
  },
]

/** The same for the menu behind them. */
export const menuWords: readonly Word[] = [
  {
    label: '抠图',
    act: (editor, { node, assetId }) => beginCutout(editor, node.id, assetId),
  },
  {
    label: '分图层',
    act: (editor, { node, assetId }) => openWorkbench(editor, node.id, assetId, 'layers'),
  },
  {
    label: '擦除',
    act: (editor, { node, assetId }) => openWorkbench(editor, node.id, assetId, 'erase'),
  },
  {
    label: picture => !isPreview(picture) && '蒙版',
    act: (editor, { node }) => openTool(editor, node.id, 'mask-editor'),
  },
  {
    label: picture => !isPreview(picture) && (picture.isBusy ? '提取中…' : '反推提示词'),
    act: (editor, { node, assetId }) => extractImagePrompt(editor, node.id, assetId),
    isDisabled: ({ isBusy }) => isBusy,
  },
  {
    label: ({ node }, { catalog }) =>
      dataText(node, 'imageEditJob') !== '' && repeatLabel(node, catalog.state.getState().models),
    title: '使用原参数重新生成',
    act: (editor, { node }) => repeatEdit(editor, node.id),
  },
  {
    label: ({ backdrop }) => backdrop && nextBackdrop(backdrop).label,
    act: (_, { backdrop = 'grid', setBackdrop }) => setBackdrop(nextBackdrop(backdrop).backdrop),
  },
]

/** The words that have a meaning for this picture. */
export function wordsFor(words: readonly Word[], picture: PictureOnCard, editor: Editor) {
  return words.flatMap(({ label, title, act, isDisabled }) => {
    const text = typeof label === 'string' ? label : label(picture, editor)
    return text ? [{ text, title, act, disabled: isDisabled?.(picture) }] : []
  })
}
