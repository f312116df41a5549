import { Ellipsis } from 'lucide-react'
import { useEditor } from '../../canvas/editor'
import { type GraphIndex, indexOf } from '../../model/flow/graph-index'
import { unique } from '../../model/flow/values'
import { hasPicture } from '../../model/nodes/kinds'
import { dataText } from '../../model/nodes/node-data'
import { cutText } from '../../model/text'
import type { Box, DataflowNode } from '../../model/types'
import { Button, IconButton } from '../../ui/Button'
import { Menu } from '../../ui/Menu'
import { useIsFresh } from '../../ui/use-fresh'
import { CardActions } from '../CardActions'
import { ShareButton } from '../ShareButton'
import { isPreview, menuWords, type PictureOnCard, pictureWords, wordsFor } from './words'

interface Props {
  picture: PictureOnCard
  box: Box
  isShown: boolean
  isEditable: boolean
}

/**
 * Without an ending, also before “（第 2 张）”: the picture may have another type than the file that gave the card its name. And
 * without what no file may have in its name: the window would take another one, for all of them the same.
 */
const plainName = ({ title }: DataflowNode) =>
  title
    ?.replace(/\.[a-z]\w{1,4}(?=$|（第)/i, '')
    .replace(/[<>:"/\\|?*]+/g, ' ')
    .trim() || '未命名素材'

/** In characters: file names end after 255 bytes, and a Chinese character has three. */
const longestSource = 60

const takesPictures = ['image', 'images', 'source', 'reference']

/** What the picture on a card was made from, or was made by. */
function originOf(card: DataflowNode, index: GraphIndex): DataflowNode | undefined {
  const [wire] = takesPictures.flatMap(portId => index.linksInto({ nodeId: card.id, portId }))
  return index.nodes.get(dataText(card, 'editSourceId')) ?? index.nodes.get(wire?.from.nodeId)
}

/** Results all have the same title, and so have cut-outs: their files are found again by what they were first made from. */
function fileName(node: DataflowNode, index: GraphIndex): string {
  const chain = new Set([node])
  for (const card of chain) {
    const origin = originOf(card, index)
    if (origin) chain.add(origin)
  }
  const cards = [...chain].filter(({ kind }) => hasPicture(kind))
  // One photo may become many results, and each of these many edits.
  const result = cards.find(card => !dataText(card, 'editSourceId'))
  const names = unique([cards.at(-1) ?? node, result ?? node, node].map(plainName))
  const sources = cutText(names.slice(0, -1).join('-'), longestSource)
  return [sources, names.at(-1)].filter(Boolean).join('-')
}

/** What can be done with a picture; `words.ts` lists it. */
export function PictureActions({ picture, box, isShown, isEditable }: Props) {
  const editor = useEditor()
  const { node, assetId, setting } = picture
  const { graph } = editor.session.state.getState()
  const words = wordsFor(pictureWords, picture, editor)
  // One word more or less, and another one lies below the pointer.
  const isFresh = useIsFresh(words.map(({ text }) => text).join())
  const download = { address: editor.assetUrl(assetId), name: fileName(node, indexOf(graph)) }
  const shared = { isShown, box, download }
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
  const menu = wordsFor(menuWords, picture, editor).map(({ text, title, act, disabled }) => ({
    label: text,
    title,
    disabled,
    onChoose: () => act(editor, picture),
  }))
  const more = menu.length > 0 && (
    <Menu label="更多图片操作" entries={menu}>
      {trigger => <IconButton {...trigger} icon={Ellipsis} label="更多图片操作" />}
    </Menu>
  )
  const share = !isPreview(picture) && <ShareButton media={picture} />
  return (
    <CardActions {...shared} share={share} more={more}>
      {words.map(({ text, act, disabled }) => (
        <Button key={text} disabled={disabled} held={isFresh} onClick={() => act(editor, picture)}>
          {text}
        </Button>
      ))}
    </CardActions>
  )
}
