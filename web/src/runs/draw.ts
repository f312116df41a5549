import type { Size } from '../model/geometry/box'
import type { Box } from '../model/types'
import { workOnPicture } from './picture-work'

/** A decoded picture from an address that media elements may load. */
export async function loadImage(address: string, failure: string): Promise<HTMLImageElement> {
  const image = new Image()
  image.crossOrigin = 'anonymous'
  image.src = address
  await image.decode().catch(() => {
    throw new Error(failure)
  })
  return image
}

/** So many bytes tell a browser how large a picture is; only a few cameras write more before it. */
const headBytes = 65_536

/** The size of a picture, from its first bytes; undefined when it does not load. */
export async function measurePicture(address: string): Promise<Size | undefined> {
  return (await measureHead(address).catch(() => undefined)) ?? measureImage(address)
}

async function measureHead(address: string): Promise<Size | undefined> {
  const answer = await fetch(address, { headers: { range: `bytes=0-${headBytes - 1}` } })
  if (!answer.ok) return undefined
  const head = URL.createObjectURL(await answer.blob())
  try {
    return await measureImage(head)
  } finally {
    URL.revokeObjectURL(head)
  }
}

function measureImage(address: string): Promise<Size | undefined> {
  const image = new Image()
  return new Promise(resolve => {
    image.onload = () => resolve({ width: image.naturalWidth, height: image.naturalHeight })
    image.onerror = () => resolve(undefined)
    image.src = address
  })
}

const longestLook = 10_000

/** A busy WebKit tells the size of a film only some time after all else, with `resize`; of a sound it never does. */
export const sizePatience = 3000

/** The size in which a film is shown; undefined when the browser cannot tell soon. */
export function measureFilm(file: File): Promise<Size | undefined> {
  const film = document.createElement('video')
  const address = URL.createObjectURL(file)
  const told = new Promise<Size | undefined>(resolve => {
    const look = () => {
      const { videoWidth: width, videoHeight: height } = film
      if (width > 0) resolve({ width, height })
    }
    film.onresize = look
    film.onloadedmetadata = () => {
      look()
      setTimeout(resolve, sizePatience)
    }
    film.onerror = () => resolve(undefined)
    setTimeout(resolve, longestLook)
    film.preload = 'metadata'
    film.src = address
  })
  return told.finally(() => {
    film.onerror = null
    film.removeAttribute('src')
    film.load()
    URL.revokeObjectURL(address)
  })
}

/** Lends an empty surface for as long as `work` draws on it. */
export function onSurface<T>(
  { width, height }: Size,
  work: (context: CanvasRenderingContext2D) => T,
  failure: string,
): T {
  const canvas = document.createElement('canvas')
  canvas.width = width
  canvas.height = height
  try {
    const context = canvas.getContext('2d', { willReadFrequently: true })
    if (!context) throw new Error(failure)
    return work(context)
  } finally {
    // Browsers keep the pixels until the element is collected, unless it has no size.
    canvas.width = 0
    canvas.height = 0
  }
}

/** The box around all that a stored mask selects, in parts of the picture's sides. */
export const findSelected = (mask: Blob): Promise<Box> => workOnPicture('findSelected', [mask])

/** What `draw` puts on an empty surface, as PNG. */
export async function drawPng(
  size: Size,
  draw: (context: CanvasRenderingContext2D) => void,
  failure: string,
): Promise<Blob> {
  // A file is made of the pixels at the time of the call.
  const png = await onSurface(
    size,
    context => {
      draw(context)
      return new Promise<Blob | null>(done => context.canvas.toBlob(done, 'image/png'))
    },
    failure,
  )
  if (!png) throw new Error(failure)
  return png
}
