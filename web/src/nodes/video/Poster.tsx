import { useEffect, useState } from 'react'
import type { Size } from '../../model/geometry/box'

interface Props {
  address: string
  title: string
  /** The film itself has nothing to show. */
  isAlone: boolean
  onLoad: (size: Size) => void
  onMissing: () => void
}

const maxFailures = 12
const longestRest = 60

/**
 * The still picture of a film. Where it stands for the film it is asked for again: the tools that make it may be on their
 * way.
 */
export function Poster({ address, title, isAlone, onLoad, onMissing }: Props) {
  const [failures, setFailures] = useState(0)
  const [isMissing, setMissing] = useState(false)
  useEffect(() => {
    if (!isMissing || !isAlone || failures >= maxFailures) return
    const seconds = Math.min(longestRest, 2 ** failures)
    const timer = setTimeout(() => setMissing(false), seconds * 1000)
    return () => clearTimeout(timer)
  }, [isMissing, isAlone, failures])
  if (isMissing) return null
  return (
    <img
      src={address}
      alt={title}
      draggable={false}
      onLoad={({ currentTarget: { naturalWidth: width, naturalHeight: height } }) =>
        onLoad({ width, height })
      }
      onError={() => {
        setMissing(true)
        setFailures(failures + 1)
        onMissing()
      }}
    />
  )
}
