import { dataText } from '../../model/nodes/node-data'
import type { DataflowNode } from '../../model/types'

/** What is seen through a picture that was cut out; the same in both themes. */
const backdrops = {
  grid: {
    label: '切换透明底',
    background: 'repeating-conic-gradient(#d0d0d0 0 25%, #f6f6f6 0 50%) 0 0 / 20px 20px',
  },
  white: { label: '切换白底', background: '#fff' },
  black: { label: '切换黑底', background: '#000' },
}

export type Backdrop = keyof typeof backdrops

const order: readonly Backdrop[] = ['grid', 'white', 'black']

export const backgroundOf = (backdrop: Backdrop) => backdrops[backdrop].background

export function nextBackdrop(backdrop: Backdrop): { backdrop: Backdrop; label: string } {
  const next = order[(order.indexOf(backdrop) + 1) % order.length]
  return { backdrop: next, label: backdrops[next].label }
}

export const isCutOut = (node: DataflowNode) =>
  ['remove-bg', 'layers'].includes(dataText(node, 'editModeName'))
