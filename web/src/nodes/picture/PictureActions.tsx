import { Ellipsis } from 'lucide-react'
import { useState } from 'react'
import { extractImagePrompt } from '../../canvas/commands/extract-prompt'
import { useEditor } from '../../canvas/editor'
import type { PointSetting } from '../../canvas/points'
import { dataText } from '../../model/nodes/node-data'
import type { Box, DataflowNode, Id } from '../../model/types'
import { Button, IconButton } from '../../ui/Button'
import { Menu, type MenuEntry } from '../../ui/Menu'
import { CardActions } from '../CardActions'
import { type Backdrop, nextBackdrop } from './backdrop'

interface Props {
  node: DataflowNode
  assetId: Id
  box: Box
  isShown: boolean
  isEditable: boolean
  setting: PointSetting | null
  isComparing: boolean
  /** Missing when there is nothing to compare. */
  onCompare?: () => void
  onCrop: () => void
  backdrop?: Backdrop
  onBackdrop: (backdrop: Backdrop) => void
}

/** What can be done with a picture. A word appears as soon as what it opens is there. */
export function PictureActions(props: Props) {
  const { node, assetId, box, isShown, isEditable, setting, isComparing } = props
  const editor = useEditor()
  const { assetUrl, editors } = editor
  const shared = { isShown, box, download: { address: assetUrl(assetId) } }
  if (!isEditable) return <CardActions {...shared} />
  if (setting?.kind === 'cutout') {
    return (
      <CardActions {...shared} isAlone>
        <Button title="退出抠图（Esc）" onClick={setting.finish}>
          退出抠图
        </Button>
      </CardActions>
    )
  }
  const { mark, addToChat, expand } = editors
  const words: [string, (() => void) | undefined][] = [
    [isComparing ? '退出对比' : '划像对比', props.onCompare],
    ['完成标记', setting?.finish],
    ['局部修改', mark && (() => mark(node.id, assetId))],
    ['加入对话', addToChat && (() => addToChat(node.id, assetId))],
    ['扩图', expand && (() => expand(node.id))],
    ['裁剪', props.onCrop],
  ]
  return (
    <CardActions {...shared} more={<More {...props} />}>
      {words.map(
        ([word, act]) =>
          act && (
            <Button key={word} onClick={act}>
              {word}
            </Button>
          ),
      )}
    </CardActions>
  )
}

function More({ node, assetId, backdrop, onBackdrop }: Props) {
  const editor = useEditor()
  const { editors } = editor
  const [isDescribing, setDescribing] = useState(false)
  const { retouch, editMask, controlJob } = editors
  const isPreview = node.data?.localImagePendingAdoption === true
  const next = backdrop && nextBackdrop(backdrop)

  const describe = async () => {
    setDescribing(true)
    await extractImagePrompt(editor, node.id, assetId)
    setDescribing(false)
  }
  const entries: (MenuEntry | undefined | false)[] = [
    retouch && { label: '抠图', onChoose: () => retouch(node.id, 'remove-bg') },
    retouch && { label: '分图层', onChoose: () => retouch(node.id, 'layers') },
    retouch && { label: '擦除', onChoose: () => retouch(node.id, 'erase') },
    !isPreview && editMask && { label: '蒙版', onChoose: () => editMask(node.id) },
    !isPreview && {
      label: isDescribing ? '提取中…' : '反推提示词',
      disabled: isDescribing,
      onChoose: describe,
    },
    next && { label: next.label, onChoose: () => onBackdrop(next.backdrop) },
    controlJob !== undefined &&
      dataText(node, 'imageEditJob') !== '' && {
        label: '重新生成',
        onChoose: () => controlJob(node.id, 'again'),
      },
  ]
  const shown = entries.filter(entry => typeof entry === 'object')
  if (shown.length === 0) return null
  return (
    <Menu label="更多图片操作" entries={shown}>
      {trigger => <IconButton {...trigger} icon={Ellipsis} label="更多图片操作" />}
    </Menu>
  )
}
