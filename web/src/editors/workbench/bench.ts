import type { EditorProps } from '../../canvas/open'
import type { EditMode } from '../../model/edits/tasks'
import type { Size } from '../../model/geometry/box'
import { growBy } from '../../model/geometry/magnify'

/** What the benches of all edits share. */
export type BenchProps = EditorProps<'workbench'> & { picture: Size }

export const wheelGrowth = growBy(1.1)

export const titles: Readonly<Record<EditMode, string>> = {
  annotate: '智能标记',
  erase: '擦除物体',
  layers: '分图层',
  'remove-bg': '去背景',
}
