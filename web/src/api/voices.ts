import type { Voice } from '../model/nodes/voices'
import type { Id } from '../model/types'
import { requestJson, requestLongJson } from './request'

const pathOf = (canvasId: Id) => `/api/ai-canvases/${encodeURIComponent(canvasId)}/voices`

/** The voices that the speech service offers, those of the user included. */
export async function listVoices(
  request: typeof fetch,
  canvasId: Id,
  modelId?: Id,
): Promise<Voice[]> {
  const query = modelId ? `?${new URLSearchParams({ modelId })}` : ''
  const { voices } = await requestJson<{ voices: Voice[] }>(
    request,
    pathOf(canvasId) + query,
    { cache: 'no-store', signal: AbortSignal.timeout(65_000) },
    '音色列表刷新失败',
  )
  return voices
}

/** Makes a voice from a recording. Costs money; the same id makes no second one. */
export async function cloneVoice(
  request: typeof fetch,
  canvasId: Id,
  { voiceId, modelId, file }: { voiceId: string; modelId?: Id; file: File },
): Promise<void> {
  const body = new FormData()
  body.append('voiceId', voiceId)
  if (modelId) body.append('modelId', modelId)
  body.append('file', file, file.name)
  const answer = await requestLongJson<{ voiceId?: string }>(
    request,
    pathOf(canvasId),
    { method: 'POST', body, signal: AbortSignal.timeout(150_000) },
    '定制音色失败，请重试',
  )
  if (answer.voiceId !== voiceId) throw new Error('服务未返回创建的音色，请刷新音色后查看')
}
