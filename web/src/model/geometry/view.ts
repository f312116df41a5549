import { CanvasLimits, clamp } from '../limits'
import type { Background, Box, Point, View } from '../types'
import { overlap, type Size } from './box'

/** The assistant panel that lies over the stage; it is tall and narrow when widened. */
export interface PanelPlace extends Box {
  widened: boolean
}

const clampScale = (scale: number) => clamp(scale, CanvasLimits.minScale, CanvasLimits.maxScale)

export const toScreen = ({ x, y }: Point, view: View): Point => ({
  x: x * view.scale + view.x,
  y: y * view.scale + view.y,
})

export const toGraph = ({ x, y }: Point, view: View): Point => ({
  x: (x - view.x) / view.scale,
  y: (y - view.y) / view.scale,
})

export function boxOnScreen(box: Box, view: View): Box {
  return { ...toScreen(box, view), width: box.width * view.scale, height: box.height * view.scale }
}

export interface WheelTurn {
  deltaY: number
  /** Whether `deltaY` counts pixels, lines or pages. */
  deltaMode: number
}

export const wheelFactor = ({ deltaY }: WheelTurn): number => Math.exp(-deltaY * 0.001)

/** Takes another scale; what lies under a point of the screen stays there. */
export function scaleAround(view: View, point: Point, scale: number): View {
  if (scale === view.scale) return view
  const ratio = scale / view.scale
  return {
    x: point.x - (point.x - view.x) * ratio,
    y: point.y - (point.y - view.y) * ratio,
    scale,
  }
}

export const zoomAt = (view: View, point: Point, factor: number): View =>
  scaleAround(view, point, clampScale(view.scale * factor))

function centred(box: Box, scale: number, area: Box): View {
  return {
    x: area.x + area.width / 2 - (box.x + box.width / 2) * scale,
    y: area.y + area.height / 2 - (box.y + box.height / 2) * scale,
    scale,
  }
}

const noPanel: PanelPlace = { x: 0, y: 0, width: 0, height: 0, widened: false }

/** Between the bars and the edge of the stage. */
const edge = 12
const barHeight = 38
/**
 * What can be done with a selected card stands below it, and is no part of its box. Its name does as well, and stays in sight
 * when pictures are attached in the panel.
 */
const actionsRoom = 76

/** Above a panel that leaves less than this nothing could be seen. */
const leastHeight = 200

/** The part of the stage that no bar covers: above the panel, or beside it where it is tall. */
function freeArea({ width, height }: Size, panel = noPanel): Box {
  const left = 88
  const right = width - 24
  const above = (covered: number) => height - 80 - actionsRoom - edge - covered
  const beside = { x: left, y: 80, width: right - left, height: above(barHeight) }
  if (panel.widened) return { ...beside, width: beside.width - panel.width - 16 }
  const over = { ...beside, height: above(Math.max(barHeight, panel.height)) }
  if (over.height >= Math.min(leastHeight, beside.height)) return over
  const end = panel.x + panel.width + edge
  const [before, after] = [panel.x - edge - left, right - end]
  return before > after ? { ...beside, width: before } : { ...beside, x: end, width: after }
}

/** Shows a box in the part of the stage that no bar covers; undefined when there is no such part. */
export function fitBox(
  box: Box,
  stage: Size,
  maxScale: number,
  panel?: PanelPlace,
): View | undefined {
  const area = freeArea(stage, panel)
  const scale = Math.min(maxScale, area.width / box.width, area.height / box.height)
  return scale > 0 ? centred(box, clampScale(scale), area) : undefined
}

/** The same, but for boxes that nobody could read then: of those only the width fits, and the view begins at their top. */
export function fitReadable(
  box: Box,
  stage: Size,
  maxScale: number,
  panel?: PanelPlace,
): View | undefined {
  const whole = fitBox(box, stage, maxScale, panel)
  if (!whole || whole.scale >= Math.min(readableScale, maxScale)) return whole
  const area = freeArea(stage, panel)
  const scale = clampScale(Math.min(maxScale, area.width / box.width))
  return { ...centred(box, scale, area), y: area.y - box.y * scale }
}

/** Shows everything. A canvas without pictures may use the whole stage where no panel lies over it. */
export function fitAll(
  bounds: Box,
  stage: Size,
  hasPictures: boolean,
  panel?: PanelPlace,
): View | undefined {
  if (hasPictures || panel) return fitBox(bounds, stage, 1.2, panel)
  const scale = Math.min(
    1.2,
    (stage.width - 80) / bounds.width,
    (stage.height - 80) / bounds.height,
  )
  return centred(bounds, clampScale(scale), { x: 0, y: 0, ...stage })
}

/** The view that brings a card into sight; undefined while it can be seen and read as it is. */
export function revealCard(
  card: Box,
  view: View,
  stage: Size,
  panel?: PanelPlace,
): View | undefined {
  const shown = boxOnScreen(card, view)
  const isInside =
    shown.x >= 80 &&
    shown.y >= 56 &&
    shown.x + shown.width <= stage.width - 16 &&
    shown.y + shown.height <= stage.height - 60
  const isCovered = panel !== undefined && overlap(shown, panel)
  if (isInside && !isCovered && view.scale >= readableScale) return undefined
  return fitBox(card, stage, Math.max(0.85, view.scale), panel)
}

/** Moves the view just far enough to show a box, and keeps its scale; of what is too large the upper left counts. */
export function panTo(box: Box, view: View, stage: Size, panel?: PanelPlace): View {
  const area = freeArea(stage, panel)
  const shown = boxOnScreen(box, view)
  return {
    ...view,
    x: view.x + shiftInto(shown.x, shown.width, area.x, area.width),
    y: view.y + shiftInto(shown.y, shown.height, area.y, area.height),
  }
}

/** How far a stretch has to move to lie within another. */
const shiftInto = (start: number, length: number, from: number, room: number) =>
  Math.max(from - start, Math.min(0, from + room - start - length))

export type ZoomLevel = 'macro' | 'overview' | 'detail'

/** Below this scale words are too small to read. */
const readableScale = 0.65

/** Below this scale a card shows only its icon, heading and status. */
export const macroScale = 0.35

export function zoomLevel(scale: number): ZoomLevel {
  if (scale < macroScale) return 'macro'
  return scale < readableScale ? 'overview' : 'detail'
}

export function zoomLabel(scale: number): string {
  const percent = scale * 100
  return `${percent.toFixed(percent < 1 ? 3 : percent < 10 ? 1 : 0)}%`
}

/** Spacing and offset of the stage's pattern, which stays between 18 and 36 pixels wide. */
export function backgroundPattern(
  background: Background,
  view: View,
): { spacing: number; x: number; y: number } | undefined {
  if (background === 'plain') return undefined
  const base = (background === 'grid' ? 32 : 24) * view.scale
  const spacing = base * 2 ** -Math.floor(Math.log2(base / 18))
  return { spacing, x: view.x % spacing, y: view.y % spacing }
}

/** The view that keeps a box, given as it stands on the screen, inside the stage. It never zooms in. */
export function keepInView(view: View, stage: Size, box: Box): View {
  const scale = Math.max(
    0.15,
    Math.min(
      view.scale,
      (view.scale * (stage.width - 136)) / box.width,
      (view.scale * (stage.height - 144)) / box.height,
    ),
  )
  const ratio = scale / view.scale
  const left = view.x + (box.x - view.x) * ratio
  const top = view.y + (box.y - view.y) * ratio
  const x = shiftInto(left, box.width * ratio, 96, stage.width - 136)
  const y = shiftInto(top, box.height * ratio, 48, stage.height - 144)
  const isThere = Math.abs(x) < 0.5 && Math.abs(y) < 0.5 && ratio >= 0.999
  return isThere ? view : { x: view.x + x, y: view.y + y, scale }
}
