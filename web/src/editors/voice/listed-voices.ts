import { createStore } from 'zustand/vanilla'
import type { Voice } from '../../model/nodes/voices'
import type { Id } from '../../model/types'

/** What the speech service has listed since the page was opened, by speech model. All cards share it. */
export const listedVoices = createStore<Readonly<Record<Id, readonly Voice[]>>>(() => ({}))

export function addVoice(modelId: Id, voice: Voice): void {
  listedVoices.setState(({ [modelId]: present = [] }) => ({ [modelId]: [...present, voice] }))
}
