import { type ImgHTMLAttributes, useEffect, useReducer } from 'react'

/** Addresses that have loaded, or failed, since the page was opened. */
const settled = new Set<string>()

interface Props extends ImgHTMLAttributes<HTMLImageElement> {
  src: string
  alt: string
  /** Shown until the picture is there: an address, such as a smaller thumbnail. */
  placeholder?: string
}

/** A picture that appears whole, never strip by strip. Seen once, it is there at once. */
export function CachedImage({ src, placeholder, alt, ...rest }: Props) {
  const [, render] = useReducer((times: number) => times + 1, 0)
  const isReady = settled.has(src)

  useEffect(() => {
    if (settled.has(src)) return
    let wanted = true
    const image = new Image()
    image.src = src
    const settle = () => {
      settled.add(src)
      if (wanted) render()
    }
    image.decode().then(settle, settle)
    return () => {
      wanted = false
    }
  }, [src])

  // Without it everything else would wait whenever the browser has to decode a picture again.
  return (
    <img src={isReady ? src : placeholder} alt={isReady ? alt : ''} decoding="async" {...rest} />
  )
}
