import type { EditMode } from '../../model/edits/tasks'

export const titles: Readonly<Record<EditMode, string>> = {
  annotate: '智能标记',
  erase: '擦除物体',
  layers: '分图层',
  'remove-bg': '去背景',
}
