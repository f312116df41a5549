import { drawPng, sizePatience } from './draw'

const unreadable = '无法读取当前帧'

/** Waits for the frame to show: one may just have been sought, and a film never played has only loaded its head. */
function frameReady(film: HTMLVideoElement): Promise<void> {
  const listening = new AbortController()
  const shown = new Promise<void>((done, fail) => {
    const refuse = () => fail(new Error(unreadable))
    const look = () => {
      if (film.error) refuse()
      else if (film.readyState < film.HAVE_CURRENT_DATA) film.preload = 'auto'
      else if (film.seeking) return
      else if (film.videoWidth > 0) done()
      else setTimeout(refuse, sizePatience)
    }
    for (const name of ['loadeddata', 'seeked', 'resize', 'error']) {
      film.addEventListener(name, look, listening)
    }
    look()
  })
  return shown.finally(() => listening.abort())
}

/** What a film shows now, at its own size. */
export async function grabFrame(film: HTMLVideoElement): Promise<File> {
  await frameReady(film)
  const { videoWidth: width, videoHeight: height } = film
  const png = await drawPng(
    { width, height },
    context => context.drawImage(film, 0, 0, width, height),
    unreadable,
  )
  return new File([png], 'frame.png', { type: 'image/png' })
}
