import { type ComponentProps, useImperativeHandle, useLayoutEffect, useRef } from 'react'

/** A `video` that lets go of its file when it goes. WebKit would keep both for good, and the whole page around them. */
export function Film({ ref, ...props }: ComponentProps<'video'>) {
  const film = useRef<HTMLVideoElement>(null)
  useImperativeHandle(ref, () => film.current as HTMLVideoElement)
  useLayoutEffect(() => {
    const element = film.current
    return () => {
      element?.removeAttribute('src')
      element?.load()
    }
  }, [])
  return <video ref={film} {...props} />
}
