import { useEditor } from '../../canvas/editor'
import { useElapsed, useProgress } from '../../canvas/use-progress'
import { indexOf } from '../../model/flow/graph-index'
import { defaultTitle } from '../../model/nodes/kinds'
import { dataNumber, dataText } from '../../model/nodes/node-data'
import { lacksResult, statusLabel } from '../../model/nodes/run-state'
import type { DataflowNode, Id } from '../../model/types'
import { describeProgress, downloadedPart, elapsedText } from '../../runs/progress'
import { useGraph, useSession } from '../../store/use-session'

export interface PictureStatus {
  /** Empty when there is nothing to say. */
  text: string
  detail?: string
  /** From 0 to 1, while a picture is on its way and its size is known. */
  part?: number
  isRunning: boolean
  /** Nobody works on it any more, and what became of it is not known. */
  isLost?: boolean
}

/**
 * Whether this window waits for the next picture of a card: on the card itself, on the node that ordered it, or on the
 * one that it was made from.
 */
function useIsAwaited(node: DataflowNode): boolean {
  const { session } = useEditor()
  return useSession(session, ({ runs, graph }) => {
    const { nodes } = indexOf(graph)
    const request = dataText(node, 'generationRequestId')
    const isWaiter = (id: Id) => {
      const waiter = nodes.get(id)
      return waiter !== undefined && request !== '' && dataText(waiter, 'requestId') === request
    }
    const holders = [node.id, dataText(node, 'localImageSourceNodeId')]
    return holders.some(id => runs.has(id)) || [...runs.keys()].some(isWaiter)
  })
}

/** How the generation stands that a card's next picture comes from. */
export function usePictureStatus(node: DataflowNode, hasPicture: boolean): PictureStatus {
  const isAwaited = useIsAwaited(node)
  const isRunning =
    isAwaited && node.status === 'running' && dataNumber(node, 'generationStartedAt') !== undefined
  const progress = useProgress(isRunning ? dataText(node, 'generationRequestId') : '')
  if (isRunning) {
    const { label, detail } = describeProgress(progress)
    const isLost = progress?.phase === 'unknown'
    return { text: label, detail, part: downloadedPart(progress), isRunning, isLost }
  }
  return { text: restingText(node, hasPicture), isRunning }
}

function restingText(node: DataflowNode, hasPicture: boolean): string {
  const { status, data } = node
  if (status === 'queued' || lacksResult(node)) return statusLabel(node)
  if (status === 'error') return '生成失败'
  return hasPicture && data?.localImagePendingAdoption === true ? '预览 · 尚未采用' : ''
}

/** How long the last generation took, or how long the present one has taken so far. */
export function Elapsed({ node, isRunning }: { node: DataflowNode; isRunning: boolean }) {
  const took = dataNumber(node, 'generationElapsedMs')
  if (isRunning) return <Running since={dataNumber(node, 'generationStartedAt') ?? 0} />
  return took === undefined ? null : <span className="num">用时 {elapsedText(took)}</span>
}

function Running({ since }: { since: number }) {
  return <span className="num">已用时 {useElapsed(since)}</span>
}

/** What an expansion is called, whether it has its result or not. */
export const expansionTitle = ({ title, kind }: DataflowNode): string =>
  title && title !== defaultTitle(kind) ? title : '扩图'

/** The model that made a picture, as far as the canvas knows. */
export function useModelLabel(assetId: string | undefined): string | undefined {
  const { session } = useEditor()
  return useGraph(session, ({ imageModelLabels }) => imageModelLabels?.[assetId ?? ''])
}
