import type { AudioEdit } from '../types'

/** The order in which keys are hashed. Stored objects come back from the server in another one. */
const keys = [
  'version',
  'sourceDuration',
  'segments',
  'sourceAssetId',
  'inPoint',
  'outPoint',
  'gain',
  'fadeIn',
  'fadeOut',
  'fadeInStart',
  'fadeOutEnd',
]

/** A short name for what an edit says. The server works out the same one, and renders no other edit for it. */
export function audioRevision(edit: AudioEdit): string {
  const text = JSON.stringify(edit, keys)
  let hash = 0x811c9dc5
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 16777619)
  return (hash >>> 0).toString(16)
}
