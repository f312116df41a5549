import { useState } from 'react'
import { useElapsed } from '../../canvas/use-progress'
import { asStrokes, type EditDraft } from '../../model/edits/drafts'
import type { LocalPreview } from '../../model/edits/local-image'
import { reuseEqual } from '../../model/reuse'
import { describeProgress } from '../../runs/progress'
import type { Preview } from './use-preview'

interface Props {
  preview: Preview
  /** What is drawn now. */
  draft: EditDraft
  /** What to do while there is neither an order nor a result. */
  hint: string
}

/** How an edit stands whose result is shown first. */
export function PreviewStatus({ preview: { progress, task, result }, draft, hint }: Props) {
  if (progress) return <Going progress={progress} since={task?.startedAt} />
  if (!result) return hint
  return isMadeOf(result, draft) ? '预览结果 · 尚未采用' : '参数已调整，重新生成后生效'
}

function Going({ progress, since }: { progress: Preview['progress']; since?: number }) {
  const [opened] = useState(Date.now)
  const elapsed = useElapsed(since ?? opened)
  const { label, detail } = describeProgress(progress)
  return [label, elapsed, detail].filter(Boolean).join(' · ')
}

/** Whether a result was made of what is drawn now. */
function isMadeOf(made: LocalPreview, draft: EditDraft): boolean {
  const parts = ({ selection, annotations, featherPercent }: EditDraft | LocalPreview) => ({
    strokes: asStrokes(selection).strokes,
    annotations,
    featherPercent,
  })
  const before = parts(made)
  return reuseEqual(before, parts(draft)) === before
}
