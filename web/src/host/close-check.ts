import type { Shell } from './shell'

/** Asks the views, through a `beforeunload` event of our own, whether something would be lost. */
export function pageIsDirty(): boolean {
  const event = new Event('beforeunload', { cancelable: true })
  // A plain event's `returnValue` is a boolean that mirrors the cancelling; views set a text.
  let returned: unknown = ''
  Object.defineProperty(event, 'returnValue', {
    get: () => returned,
    set: value => {
      returned = value
    },
  })
  window.dispatchEvent(event)
  return event.defaultPrevented || (typeof returned === 'string' && returned !== '')
}

/** The window asks before it closes; the answer says whether it may. */
export function answerCloseQuestions(shell: Shell): void {
  shell
    .listen('desktop-can-close', payload => {
      const { requestId } = payload as { requestId: string }
      shell
        .invoke('desktop_close_response', { requestId, canClose: !pageIsDirty() })
        .catch(error => console.error('无法回复退出检查', error))
    })
    .catch(error => console.error('无法回复退出检查', error))
}
