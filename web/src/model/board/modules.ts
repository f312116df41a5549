import { maxInputImages } from '../models/capabilities'
import { type ModelEntry, mediaKindOf } from '../models/catalog'
import { isEnhanceModel, isSpecialEditModel, modelOnCanvas } from '../models/traits'

/** What the board does with the selected picture. */
export type BoardModule = 'precision' | 'expand' | 'enhance'

export interface BoardModel extends ModelEntry {
  localEditEnabled?: boolean
}

export const [maskProtocol, expandProtocol] = [
  'dashscope-image-inpaint',
  'dashscope-image-outpaint',
]

const editsLocally = /(?:^|[^a-z0-9])(?:gpt[-_ ]?)?image[-_ ]?2(?:\.5)?(?:$|[^a-z0-9.])/i

function offersLocalEdit({ localEditEnabled, id, label, upstreamModelId }: BoardModel): boolean {
  if (typeof localEditEnabled === 'boolean') return localEditEnabled
  return [id, label, upstreamModelId].some(name => name && editsLocally.test(name))
}

/** Whether a model can do the work of a module. */
export function suits(module: BoardModule, model: BoardModel): boolean {
  if (mediaKindOf(model) === 'video' || !modelOnCanvas(model)) return false
  const isGeneral = !isSpecialEditModel(model)
  switch (module) {
    case 'precision':
      return model.protocol === maskProtocol || (isGeneral && offersLocalEdit(model))
    case 'expand':
      return model.protocol === expandProtocol || (isGeneral && maxInputImages(model) > 0)
    case 'enhance':
      return isEnhanceModel(model)
  }
}

const sides: Readonly<Record<string, number>> = { '1K': 1280, '2K': 2048, '4K': 3840 }

/** Of a small region as much as possible is wanted. */
export function largestResolution({ resolutions = [], defaultResolution = '1K' }: ModelEntry) {
  const bySide = resolutions.toSorted((a, b) => (sides[b] ?? 0) - (sides[a] ?? 0))
  return bySide[0] ?? defaultResolution
}

/** Why another picture cannot join the references; undefined when it can. */
export function referenceRefusal(model: ModelEntry, used: number, added: number) {
  // The picture itself takes one place.
  const most = Math.min(3, maxInputImages(model) - 1)
  if (most < 1) return '当前模型不支持参考图，请换用支持参考图的编辑模型'
  if (used + added <= most) return undefined
  const room = most - used
  return room > 0
    ? `当前模型最多 ${most} 张参考图，还可添加 ${room} 张`
    : `当前模型最多 ${most} 张参考图`
}
