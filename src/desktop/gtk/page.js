// The page's side of the window, run before the page's own scripts.
{
  const channel = window.webkit.messageHandlers.lumetra

  window.lumetraShell = {
    async invoke(command, args = {}) {
      // A file's content travels beside the JSON text, so that nobody has to parse it.
      let base64 = null
      const text = JSON.stringify(args, (key, value) => {
        if (key !== 'base64' || typeof value !== 'string') return value
        base64 = value
        return ''
      })
      // Whatever the window answers comes as an error; "=" begins a value.
      const answer = await channel.postMessage([command, text, base64]).catch(error => error)
      if (!answer.message.startsWith('=')) throw answer
      return JSON.parse(answer.message.slice(1))
    },
    async listen(event, callback) {
      const receive = ({ detail }) => callback(detail)
      window.addEventListener(`lumetra-shell:${event}`, receive)
      return () => window.removeEventListener(`lumetra-shell:${event}`, receive)
    },
  }

  // WebKit gives a page neither dropped nor pasted files. The window has their names: it answers a file input of
  // ours with them, and the page gets the event that it waits for. One input serves for all: one made for each
  // would sometimes be collected before its files arrive.
  const input = document.createElement('input')
  input.type = 'file'
  input.multiple = true
  input.accept = 'application/x-lumetra-offer'

  function receiveFiles(target, makeEvent) {
    input.value = ''
    input.onchange = () => {
      const data = new DataTransfer()
      for (const file of input.files) data.items.add(file)
      target.dispatchEvent(makeEvent(data, { bubbles: true, cancelable: true, composed: true }))
    }
    input.click()
  }

  // Large letters of the system magnify the page: its pixels are not those of the window.
  function findPlace({ x, y, width }) {
    const scale = window.innerWidth / width
    const place = { clientX: x * scale, clientY: y * scale }
    return { place, target: document.elementFromPoint(place.clientX, place.clientY) ?? document.body }
  }

  window.addEventListener('lumetra-shell:dropped-files', ({ detail }) => {
    const { place, target } = findPlace(detail)
    receiveFiles(
      target,
      (dataTransfer, options) => new DragEvent('drop', { ...options, ...place, dataTransfer }),
    )
  })

  window.addEventListener('lumetra-shell:pinch', ({ detail }) => {
    const { place, target } = findPlace(detail.place)
    const options = { bubbles: true, cancelable: true, composed: true, ctrlKey: true }
    target.dispatchEvent(new WheelEvent('wheel', { ...options, ...place, deltaY: detail.deltaY }))
  })

  let pasteTarget = document
  // First of all, since dialogs and fields keep the event to themselves.
  const noticePaste = event => {
    if (!event.isTrusted || event.clipboardData?.files.length > 0) return
    pasteTarget = event.target
    // Without words on the clipboard the view would put nothing in the place of marked ones.
    const isInField = event.target.matches?.('input:not([type="range"]), textarea')
    const hasNoWords = isInField && !event.clipboardData?.getData('text/plain')
    if (hasNoWords) event.preventDefault()
    // The page may have a use for what else lies on the clipboard.
    setTimeout(() => {
      if (hasNoWords || !event.defaultPrevented) channel.postMessage(['paste', '{}', null])
    })
  }
  window.addEventListener('paste', noticePaste, true)
  window.addEventListener('lumetra-shell:pasted-files', () => {
    receiveFiles(pasteTarget, (clipboardData, options) =>
      new ClipboardEvent('paste', { ...options, clipboardData }),
    )
  })
}
