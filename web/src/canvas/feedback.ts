import type { DataflowNode, Id, NodeStatus } from '../model/types'
import { animate, motion } from '../ui/motion'
import type { Editor } from './editor'

export type Feedback = 'success' | 'error' | 'enter'

let running = 0

/** A short sign on a card or note that something has happened to it. */
export async function flash(editor: Editor, id: Id, kind: Feedback): Promise<void> {
  // A card that the same edit makes is on the page from the next frame on.
  await new Promise(requestAnimationFrame)
  const element = editor.viewport.layer?.querySelector(`[data-id="${id}"]`)
  if (!element || running >= motion.maxFeedback) return
  running += 1
  element.querySelector(':scope > .canvas-motion-ring')?.remove()
  if (kind === 'enter') await animate(element, [{ opacity: 0.55 }, { opacity: 1 }], motion.fast)
  else await ring(element, kind)
  running -= 1
}

async function ring(element: Element, kind: Feedback): Promise<void> {
  const mark = document.createElement('i')
  mark.className = `canvas-motion-ring is-${kind}`
  element.append(mark)
  const frames = [
    { opacity: 0, scale: 0.995 },
    { opacity: 0.65, scale: 1.012 },
    { opacity: 0, scale: 1.018 },
  ]
  await animate(mark, frames, motion.feedback)
  mark.remove()
}

/** What the changes of a graph have to tell; at most what may be shown at once. */
export function feedbackOf(
  before: readonly DataflowNode[],
  after: readonly DataflowNode[],
): { id: Id; kind: Feedback }[] {
  const known = new Map(before.map(node => [node.id, node.status ?? 'idle']))
  const signs: Partial<Record<NodeStatus, Feedback>> = { ready: 'success', error: 'error' }
  return after
    .flatMap(({ id, status = 'idle' }) => {
      const isSame = known.has(id) && status === known.get(id)
      const kind = known.has(id) ? signs[status] : 'enter'
      return kind && !isSame ? [{ id, kind }] : []
    })
    .slice(0, motion.maxFeedback)
}

/** Shows what becomes of nodes until the returned function is called. */
export function followFeedback(editor: Editor): () => void {
  return editor.session.state.subscribe((now, before) => {
    const isSameCanvas = now.canvasId === before.canvasId && !now.opening
    if (!isSameCanvas || now.graph.nodes === before.graph.nodes) return
    for (const { id, kind } of feedbackOf(before.graph.nodes, now.graph.nodes)) {
      flash(editor, id, kind)
    }
  })
}
