import { portTypeLabels } from '../nodes/kinds'
import { characterCount, cutText } from '../text'
import type { Dataflow, DataflowLink } from '../types'
import { linkValue } from './values'

/** What a wire says about what it carries. */
export function linkLabel(graph: Dataflow, link: DataflowLink): string {
  const { type, assetIds, text } = linkValue(graph, link)
  if (type === 'Images') return `图像集 · ${assetIds.length} 张`
  const short = (text ?? '').trim().replace(/\s+/g, ' ')
  if (short) return characterCount(short) > 88 ? `${cutText(short, 87)}…` : short
  const name = portTypeLabels[type]
  return assetIds.length > 0 ? name : `${name} · 暂无内容`
}
