import { createStore, type StoreApi } from 'zustand/vanilla'
import { canvasAssetUrl } from '../api/assets'
import { messageOf } from '../api/request'
import { indexOf } from '../model/flow/graph-index'
import { localEditWork, type Stitch } from '../model/flow/local-edits'
import { markStale, updateNode } from '../model/graph/edit'
import { localEditData, rectKey } from '../model/nodes/local-edit'
import { withData } from '../model/nodes/node-data'
import type { Dataflow, Id } from '../model/types'
import type { CanvasSession } from '../store/session'
import { measurePicture } from './draw'
import { workOnPicture } from './picture-work'
import type { RunningWork } from './running-work'
import { stitchLocalEdit } from './stitch-local-edit'

interface Failure {
  /** Of the stitch that failed; it is not tried again by itself. */
  key: string
  message: string
}

/** Puts edited regions back into their pictures, on every local-edit node of one open canvas. */
export interface Stitches {
  /** What went wrong last, by node. */
  failures: StoreApi<ReadonlyMap<Id, Failure>>
  /** Does so by itself whenever another region, variant or softness asks for it, until the returned function is called. */
  follow(): () => void
  retry(nodeId: Id): void
}

interface Options {
  session: CanvasSession
  work: RunningWork
  request: typeof fetch
  isEditable(): boolean
}

export function createStitches({ session, work, request, isEditable }: Options): Stitches {
  const failures = createStore<ReadonlyMap<Id, Failure>>(() => new Map())
  const running = new Map<Id, Stitch>()
  const now = () => session.state.getState()

  function setFailure(nodeId: Id, failure?: Failure): void {
    const changed = new Map(failures.getState())
    if (failure) changed.set(nodeId, failure)
    else if (!changed.delete(nodeId)) return
    failures.setState(changed, true)
  }

  async function stitch(nodeId: Id, wanted: Stitch, canvasId: Id, signal: AbortSignal) {
    const assetId = await stitchLocalEdit(
      {
        request,
        assetUrl: (id, options) => canvasAssetUrl(canvasId, id, options),
        workOnPicture,
        measure: measurePicture,
      },
      canvasId,
      wanted,
      [nodeId, wanted.key],
      signal,
    )
    signal.throwIfAborted()
    setFailure(nodeId)
    // No step of its own: after an undo it would be made again at once.
    session.edit(graph => placeComposite(graph, nodeId, wanted, assetId), { record: false })
  }

  function stop(nodeId: Id): void {
    if (running.delete(nodeId)) work.stop(nodeId)
  }

  /** What was under way for older inputs ends without a result. */
  function begin(nodeId: Id, wanted: Stitch): void {
    const { canvasId } = now()
    if (!canvasId || running.get(nodeId)?.key === wanted.key) return
    stop(nodeId)
    running.set(nodeId, wanted)
    work.start(nodeId, async ({ signal }) => {
      try {
        await stitch(nodeId, wanted, canvasId, signal)
      } catch (error) {
        if (signal.aborted) return
        setFailure(nodeId, { key: wanted.key, message: messageOf(error, '局部拼贴失败') })
      } finally {
        if (running.get(nodeId) === wanted) running.delete(nodeId)
      }
    })
  }

  function check(graph: Dataflow): void {
    if (!isEditable()) return
    for (const node of graph.nodes) {
      if (node.kind !== 'image-local-edit') continue
      const { stitch: wanted } = localEditWork(graph, node)
      const hasFailed = wanted?.key === failures.getState().get(node.id)?.key
      if (wanted && !hasFailed) begin(node.id, wanted)
      else if (!wanted) stop(node.id)
    }
  }

  return {
    failures,
    follow() {
      check(now().graph)
      return session.state.subscribe((state, before) => {
        if (state.graph !== before.graph || state.opening !== before.opening) check(state.graph)
      })
    },
    retry(nodeId) {
      const { graph } = now()
      const node = indexOf(graph).nodes.get(nodeId)
      const wanted = node && localEditWork(graph, node).stitch
      setFailure(nodeId)
      if (wanted && isEditable()) begin(nodeId, wanted)
    },
  }
}

/** The graph once an edited region is back in its picture. */
export function placeComposite(graph: Dataflow, nodeId: Id, made: Stitch, assetId: Id): Dataflow {
  const stitched = localEditData({
    stitchedSourceAssetId: made.sourceId,
    stitchedEditedAssetId: made.editedId,
    stitchedRectKey: rectKey(made.crop),
    stitchedFeatherPercent: made.featherPercent,
  })
  const placed = updateNode(graph, nodeId, node =>
    withData(node, stitched, {
      assetId,
      outputRevision: (node.outputRevision ?? 0) + 1,
      status: 'ready',
      error: undefined,
    }),
  )
  return markStale(placed, nodeId, 'output')
}
