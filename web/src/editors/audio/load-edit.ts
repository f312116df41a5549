import { newAudioEdit } from '../../model/media/audio-edit'
import type { AudioEdit, Id } from '../../model/types'
import { loadDecodedAudio } from './decoded-audio'

export interface EditedSound {
  peaks: Float32Array
  duration: number
  edit: AudioEdit
}

/** By how much the decoders of browsers and of the window differ at the end of a sound. */
const tolerance = 0.1

/** A sound with its edit, or with a new one of all of it. */
export async function loadEdit(
  request: typeof fetch,
  url: string,
  assetId: Id,
  edit?: AudioEdit,
): Promise<EditedSound> {
  const { buffer, peaks } = await loadDecodedAudio(request, url)
  const { duration } = buffer
  const hasChanged = edit?.segments.some(
    segment => segment.sourceAssetId !== assetId || segment.outPoint > duration + tolerance,
  )
  if (hasChanged) throw new Error('原音频已变化，请重新关联文件')
  return { peaks, duration, edit: edit ?? newAudioEdit(assetId, duration) }
}
