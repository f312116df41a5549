import { useEffect, useRef, useState } from 'react'
import type { Size } from '../../model/geometry/box'
import { dataNumber } from '../../model/nodes/node-data'
import { hasUnfinishedJob } from '../../model/nodes/run-state'
import type { DataflowNode, Id } from '../../model/types'
import { usePictureSize } from './picture-size'

/** How long the sheet stays when the picture does not come. */
const longestWait = 5000

interface Arrival {
  /** Of the picture, in pixels. */
  size?: Size
  /** Whether the empty sheet is shown: until the picture can take its place whole, in its own size. */
  hasSheet: boolean
  /** To be called when the picture is drawn, or cannot be. */
  onDrawn: () => void
}

/** Follows the picture of a card from the order to the moment when it can be seen. */
export function useArrival(
  node: DataflowNode,
  assetId: Id | undefined,
  isOnlyOne: boolean,
  isNear: boolean,
): Arrival {
  const isOrdered = dataNumber(node, 'generationStartedAt') !== undefined || hasUnfinishedJob(node)
  const isWaiting = !assetId && isOrdered
  const [isOpen, setOpen] = useState(isWaiting)
  if (isWaiting && !isOpen) setOpen(true)
  const [drawn, setDrawn] = useState<Id>()
  const isDrawn = drawn === assetId
  // The card takes its new size together with the picture.
  const size = usePictureSize(node, assetId, isOnlyOne, isNear && (isDrawn || !isOpen))
  const isReady = isDrawn && size !== undefined
  const isEnding = isOpen && !isWaiting

  useEffect(() => {
    if (!isEnding) return
    const timer = setTimeout(setOpen, isReady ? 0 : longestWait, false)
    return () => clearTimeout(timer)
  }, [isEnding, isReady])
  return { size, hasSheet: isWaiting || (isOpen && !isReady), onDrawn: () => setDrawn(assetId) }
}

/** The last value that was known. */
export function useLast<T>(value: T | undefined): T | undefined {
  const last = useRef(value)
  if (value !== undefined) last.current = value
  return last.current
}
