import { useEffect, useState } from 'react'
import type { GenerationProgress } from '../api/generations'
import { elapsedText } from '../runs/progress'
import { useEditor } from './editor'

/** How far a generation is, asked for about once a second; nothing without a request. */
export function useProgress(requestId: string): GenerationProgress | undefined {
  const { runner } = useEditor()
  const [known, setKnown] = useState<{ requestId: string; progress: GenerationProgress }>()
  useEffect(() => {
    if (!requestId) return
    return runner.progress.watch(requestId, progress => setKnown({ requestId, progress }))
  }, [runner, requestId])
  return known?.requestId === requestId ? known.progress : undefined
}

/** The time since then, as text that changes every second. Use it in a component of its own. */
export function useElapsed(startedAt: number): string {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [])
  return elapsedText(now - startedAt)
}
