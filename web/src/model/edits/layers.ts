import type { ImageLayer } from '../types'

/** The layers of a picture from the top down. */
export const topFirst = (layers: readonly ImageLayer[]): ImageLayer[] =>
  layers.toSorted((a, b) => b.order - a.order)

/** What a layer is called after its name was typed. Names become file names, so signs that these cannot hold go. */
export const layerName = (typed: string, { order }: ImageLayer): string =>
  typed.replace(/[\\/:*?"<>|\p{Cc}]/gu, '').trim() || `图层 ${order}`

const renumbered = (fromTop: readonly ImageLayer[]): ImageLayer[] =>
  fromTop.map((layer, i) => ({ ...layer, order: fromTop.length - 1 - i }))

/** Puts a layer in the place of another one. The background stays at the bottom. */
export function moveLayerTo(
  layers: readonly ImageLayer[],
  id: string,
  targetId: string,
): ImageLayer[] {
  const list = topFirst(layers)
  const from = list.findIndex(layer => layer.id === id)
  const to = list.findIndex(layer => layer.id === targetId)
  if (from < 0 || to < 0 || from === to) return list
  if (list[from].isBackground || list[to].isBackground) return list
  return renumbered(list.toSpliced(from, 1).toSpliced(to, 0, list[from]))
}

/** Moves a layer one place up or down. */
export function stepLayer(
  layers: readonly ImageLayer[],
  id: string,
  direction: 'up' | 'down',
): ImageLayer[] {
  const list = topFirst(layers)
  const from = list.findIndex(layer => layer.id === id)
  const neighbour = list[from + (direction === 'up' ? -1 : 1)]
  return from < 0 || !neighbour ? list : moveLayerTo(layers, id, neighbour.id)
}

/** What is drawn, from the bottom up. Throws when nothing would be left. */
export function shownLayers(layers: readonly ImageLayer[]): ImageLayer[] {
  const shown = topFirst(layers).filter(({ visible }) => visible)
  if (shown.length === 0) throw new Error('请至少显示一个图层')
  return shown.reverse()
}
