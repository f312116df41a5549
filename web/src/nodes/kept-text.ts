import type { Editor } from '../canvas/editor'
import { CanvasLimits } from '../model/limits'
import { cutText } from '../model/text'

const { textLength } = CanvasLimits

/** What a field may hold of a text; the user hears of it when that is not all. */
export function keptText({ notify }: Pick<Editor, 'notify'>, text: string): string {
  const kept = cutText(text, textLength)
  if (kept !== text) notify(`最多保留 ${textLength} 字，超出的部分没有放入。`)
  return kept
}
