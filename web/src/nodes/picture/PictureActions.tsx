import { Ellipsis } from 'lucide-react'
import { useEditor } from '../../canvas/editor'
import type { Box } from '../../model/types'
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

/** What can be done with a picture; `words.ts` lists it. */
export function PictureActions({ picture, box, isShown, isEditable }: Props) {
  const editor = useEditor()
  const { setting } = picture
  const words = wordsFor(pictureWords, picture)
  // One word more or less, and another one lies below the pointer.
  const isFresh = useIsFresh(words.map(({ text }) => text).join())
  const shared = { isShown, box, download: { address: editor.assetUrl(picture.assetId) } }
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
  const menu = wordsFor(menuWords, picture).map(({ text, title, act, disabled }) => ({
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
