import { type ComponentProps, useImperativeHandle, useLayoutEffect, useRef } from 'react'

/**
 * WebKit 2.54, that of Debian 13, stops for good once it has played all that was loaded, whatever has arrived since. Only a
 * new start wakes it.
 */
function goOn({ currentTarget }: Event): void {
  const film = currentTarget as HTMLVideoElement
  const { buffered, currentTime, paused, readyState } = film
  const hasMore = buffered.length > 0 && buffered.end(buffered.length - 1) > currentTime + 1
  if (paused || readyState >= film.HAVE_FUTURE_DATA || !hasMore) return
  film.pause()
  film.play().catch(() => {})
}

/** In seconds. Pictures may end that much before the sound, so a film that rests shows nothing later. */
export const lastMoment = 0.1
/** The same for a film without sound: less than its last picture lasts. */
const lastPicture = 0.02

/** Only WebKit tells of them. */
type Tracks = { audioTracks?: ArrayLike<unknown> }

/**
 * Shows what is sought in a film that rests. WebKit 2.50, that of Debian 12, keeps the picture it has when the very end is
 * sought, and shows the first one where only sound is left. After the end it shows nothing that is sought.
 */
function showSought(film: HTMLVideoElement & Tracks, signal: AbortSignal): void {
  let hasEnded = false
  const note = ({ type }: Event) => {
    hasEnded = type === 'ended'
  }
  for (const name of ['ended', 'playing', 'seeked']) film.addEventListener(name, note, { signal })
  // Loads it anew, which is no other film to those who listen. A start that is taken back at once would do as well, but
  // now and then WebKit waits in it for a picture that waits for the page, and both stand still for good.
  const wake = () => {
    if (!hasEnded || !film.paused || signal.aborted) return
    hasEnded = false
    const sought = film.currentTime
    const loading = new AbortController()
    let isEmpty = false
    const hold = (event: Event) => {
      if (event.type === 'emptied' && isEmpty) return loading.abort() // now it is another one
      event.stopImmediatePropagation()
      isEmpty = true
      if (event.type === 'emptied') return
      loading.abort()
      // What was sought while it loaded holds. WebKit is there by itself, but played from there it would stand still.
      // In Chromium the time may be that of a first picture that comes later than 0.
      const next = film.audioTracks && film.currentTime
      film.currentTime = next ? next + 0.001 : sought
    }
    for (const name of ['emptied', 'loadedmetadata']) {
      film.addEventListener(name, hold, { capture: true, signal: loading.signal })
    }
    film.autoplay = false // it would begin again
    film.load()
  }
  let waking: ReturnType<typeof setTimeout>
  const look = () => {
    // Only in WebKit sound is in the way.
    const rest = film.audioTracks?.length ? lastMoment : lastPicture
    const last = Math.max(0, film.duration - rest)
    if (!film.paused) return
    if (film.currentTime > last + rest / 2) {
      film.currentTime = last
    } else if (hasEnded) {
      clearTimeout(waking)
      waking = setTimeout(wake, 200)
    }
  }
  film.addEventListener('seeking', look, { signal })
}

/** A `video` that lets go of its file when it goes. WebKit would keep both for good, and the whole page around them. */
export function Film({ ref, ...props }: ComponentProps<'video'>) {
  const film = useRef<HTMLVideoElement>(null)
  useImperativeHandle(ref, () => film.current as HTMLVideoElement)
  useLayoutEffect(() => {
    const element = film.current
    if (!element) return
    const gone = new AbortController()
    element.addEventListener('progress', goOn, gone)
    showSought(element, gone.signal)
    return () => {
      gone.abort()
      element.removeAttribute('src')
      element.load()
    }
  }, [])
  return <video ref={film} {...props} />
}
