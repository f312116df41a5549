import { indexOf } from '../../model/flow/graph-index'
import { checkLinkIn, linkFaultMessage } from '../../model/flow/links'
import { toGraph } from '../../model/geometry/view'
import { wirePath } from '../../model/geometry/wires'
import type { Point, PortRef } from '../../model/types'
import { connectPorts, dropWire } from '../commands/links'
import type { Editor } from '../editor'
import { portPlace } from '../scene'
import type { Gesture } from './gesture'

const draftId = 'draft'

/** The port that a port button stands for. */
export function portOf({ dataset }: HTMLElement): PortRef {
  return { nodeId: dataset.node ?? '', portId: dataset.port ?? '' }
}

const inputAt = ({ clientX, clientY }: PointerEvent) =>
  document
    .elementFromPoint(clientX, clientY)
    ?.closest<HTMLElement>('[data-port][data-direction="input"]')

/** Marks every input on the canvas as taking the wire or not. */
function markInputs({ viewport, scene }: Editor, from: PortRef): () => void {
  const index = indexOf(scene.getState().graph)
  const inputs = viewport.layer?.querySelectorAll<HTMLElement>('[data-direction="input"]') ?? []
  for (const input of inputs) {
    const link = { id: draftId, from, to: portOf(input) }
    const isTaken = checkLinkIn(index, link, { replaceExisting: true }).ok
    input.dataset.offer = isTaken ? 'accept' : 'refuse'
  }
  return () => {
    for (const input of inputs) delete input.dataset.offer
  }
}

/** Pulls a wire out of an output. */
export function wireGesture(editor: Editor, from: PortRef): Gesture {
  const { viewport, scene, state } = editor
  const wire = document.createElementNS('http://www.w3.org/2000/svg', 'path')
  wire.setAttribute('class', 'wire-draft')
  const label = document.createElement('div')
  label.className = 'wire-label is-refusal'
  let unmark = () => {}

  const startPoint = (): Point | undefined => {
    const { cards, boxes } = scene.getState()
    const [card, box] = [cards.get(from.nodeId), boxes.get(from.nodeId)]
    return card && box && portPlace(card, from.portId, box)
  }
  const refusalAt = (event: PointerEvent): string => {
    const input = inputAt(event)
    if (!input) return ''
    const { graph } = scene.getState()
    const link = { id: draftId, from, to: portOf(input) }
    const check = checkLinkIn(indexOf(graph), link, { replaceExisting: true })
    return check.ok ? '' : linkFaultMessage(graph, link, check.reason)
  }
  const finish = () => {
    unmark()
    wire.remove()
    label.remove()
  }

  return {
    name: 'wire',
    begin() {
      state.setState({ selectedLink: null })
      viewport.layer?.querySelector('.wires')?.append(wire)
      viewport.layer?.querySelector('.wire-labels')?.append(label)
      unmark = markInputs(editor, from)
    },
    draw(at, event) {
      const start = startPoint()
      if (!start) return
      const end = toGraph(at, viewport.shown)
      const nowhere = { ...end, width: 0, height: 0 }
      wire.setAttribute('d', wirePath('bezier', start, end, nowhere, nowhere))
      label.textContent = refusalAt(event)
      label.style.translate = `${end.x}px ${end.y}px`
    },
    end(at, event) {
      finish()
      const input = inputAt(event)
      const isEmptyStage =
        document.elementFromPoint(event.clientX, event.clientY) === viewport.stage
      if (input) connectPorts(editor, from, portOf(input))
      else if (isEmptyStage) dropWire(editor, from, toGraph(at, viewport.shown))
    },
    cancel: finish,
  }
}
