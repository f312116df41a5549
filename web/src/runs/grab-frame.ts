import { drawPng } from './draw'

const unreadable = '无法读取当前帧'

/** Waits for the frame to show: one may just have been sought, and a film never played has only loaded its head. */
function frameReady(film: HTMLVideoElement): Promise<void> {
  if (film.error) return Promise.reject(new Error(unreadable))
  const isReady = film.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA
  if (isReady && !film.seeking) return Promise.resolve()
  return new Promise((done, fail) => {
    film.addEventListener(isReady ? 'seeked' : 'loadeddata', () => done(), { once: true })
    film.addEventListener('error', () => fail(new Error(unreadable)), { once: true })
    film.preload = 'auto'
  })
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
