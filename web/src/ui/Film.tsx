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

/** A `video` that lets go of its file when it goes. WebKit would keep both for good, and the whole page around them. */
export function Film({ ref, ...props }: ComponentProps<'video'>) {
  const film = useRef<HTMLVideoElement>(null)
  useImperativeHandle(ref, () => film.current as HTMLVideoElement)
  useLayoutEffect(() => {
    const element = film.current
    element?.addEventListener('progress', goOn)
    return () => {
      element?.removeAttribute('src')
      element?.load()
    }
  }, [])
  return <video ref={film} {...props} />
}
