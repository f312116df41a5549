import { pointsNearWire, tracePoints } from '../../model/geometry/gestures'
import { boxOnScreen, toGraph } from '../../model/geometry/view'
import { removeLinks } from '../../model/graph/links'
import type { Box, Id, Point } from '../../model/types'
import type { Editor } from '../editor'
import type { Gesture } from './gesture'

const shownPoints = 32
/** How near the trace has to pass, on screen. */
const strokeWidth = 6

interface Target {
  id: Id
  element: SVGElement
  line: SVGGeometryElement
  box: Box
}

/** Cuts every wire that a line drawn with the right button crosses. */
export function cutGesture(editor: Editor, press: PointerEvent): Gesture {
  const { viewport } = editor
  const svg = document.createElementNS('http://www.w3.org/2000/svg', 'svg')
  svg.setAttribute('class', 'cut-trace')
  const trace = document.createElementNS('http://www.w3.org/2000/svg', 'polyline')
  svg.append(trace)
  let points = [viewport.pointOf(press)]
  let targets: Target[] = []
  const hit = new Set<Target>()

  const touches = (target: Target, near: Point[]) => {
    const { line } = target
    line.style.vectorEffect = 'none'
    // WebKit finds nothing on a line that has no colour.
    line.style.stroke = 'transparent'
    line.style.strokeWidth = `${strokeWidth / viewport.shown.scale}px`
    const isHit = near.some(point => {
      const { x, y } = toGraph(point, viewport.shown)
      return line.isPointInStroke(new DOMPoint(x, y))
    })
    line.removeAttribute('style')
    return isHit
  }
  const extend = (at: Point) => {
    const stretch = tracePoints(points[points.length - 1], at)
    points = [...points, at].slice(-shownPoints)
    for (const target of targets) {
      if (hit.has(target)) continue
      const near = pointsNearWire(stretch, boxOnScreen(target.box, viewport.shown), viewport.size)
      if (near.length === 0 || !touches(target, near)) continue
      hit.add(target)
      target.element.dataset.cut = ''
    }
  }
  const finish = () => {
    svg.remove()
    for (const { element } of hit) delete element.dataset.cut
  }

  return {
    name: 'cut',
    needsFocus: true,
    begin() {
      viewport.stage?.append(svg)
      const wires = viewport.layer?.querySelectorAll<SVGElement>('.wires > [data-id]') ?? []
      targets = [...wires].flatMap(element => {
        const line = element.querySelector<SVGGeometryElement>('.wire-reach')
        const { id } = element.dataset
        return line && id ? [{ id, element, line, box: line.getBBox() }] : []
      })
    },
    draw(at) {
      extend(at)
      trace.setAttribute('points', points.map(({ x, y }) => `${x},${y}`).join(' '))
    },
    end(at) {
      extend(at)
      finish()
      const ids = [...hit].map(({ id }) => id)
      if (ids.length > 0) editor.edit(graph => removeLinks(graph, ids))
    },
    cancel: finish,
  }
}
