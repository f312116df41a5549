import { keepDraft, readDraft } from '../../host/kept-drafts'
import type { Size } from '../../model/geometry/box'
import type { Id } from '../../model/types'
import { loadMask, maskText } from './mask-files'
import type { MaskWork, WorkingSelection } from './selections'

/** As it is kept in the browser. */
interface StoredDraft {
  active: Id
  selections: { id: Id; name: string; image?: string }[]
}

export const draftKey = (canvasId: Id | null, nodeId: Id, sourceId: Id) =>
  `lumetra-mask:${canvasId}:${nodeId}:${sourceId}`

export function keepWork(key: string, { active, selections }: MaskWork): void {
  const stored: StoredDraft = {
    active,
    selections: selections.map(({ id, name, mask }) => ({
      id,
      name,
      ...(mask && { image: maskText(mask) }),
    })),
  }
  keepDraft(key, JSON.stringify(stored))
}

function parse(text: string | null): StoredDraft | undefined {
  try {
    const draft = JSON.parse(text ?? 'null') as Partial<StoredDraft> | null
    const selections = draft?.selections?.filter(({ id, name }) => id && name)
    if (!selections?.length) return undefined
    const isThere = selections.some(({ id }) => id === draft?.active)
    return { active: isThere && draft?.active ? draft.active : selections[0].id, selections }
  } catch {
    return undefined
  }
}

/** What was left unpublished; undefined when nothing was, or it cannot be read any more. */
export async function readWork(key: string, size: Size): Promise<MaskWork | undefined> {
  const draft = parse(readDraft(key))
  if (!draft) return undefined
  const read = async ({ id, name, image }: StoredDraft['selections'][number]) => {
    const selection: WorkingSelection = { id, name }
    if (image) selection.mask = await loadMask(image, size, 'alpha')
    return selection
  }
  return { active: draft.active, selections: await Promise.all(draft.selections.map(read)) }
}
