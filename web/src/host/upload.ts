import largest from '@canvas/upload_limits.json'
import { maxPixels } from '../model/limits'
import { typeOfFile } from './file-type'

const bytesOf = (megabytes: number) => megabytes * 1024 * 1024

/** True for a form that may carry files to a canvas. */
export function isUpload(
  url: URL,
  method: string | undefined,
  headers: Headers,
  body: unknown,
): boolean {
  if (method?.toUpperCase() !== 'POST') return false
  if (!/^\/api\/ai-canvases\/(import|[^/]+\/assets)\/?$/.test(url.pathname)) return false
  return (
    body instanceof FormData || /^multipart\/form-data/i.test(headers.get('content-type') ?? '')
  )
}

/**
 * The form with its files as the server takes them; null when they are so already. They go out under their true type.
 * AVIF and SVG pictures become PNG here, where the browser can read them. Throws what the user reads.
 */
export async function convertUpload(
  body: BodyInit | null | undefined,
  headers: Headers,
  signal?: AbortSignal | null,
  toPng: typeof drawAsPng = drawAsPng,
): Promise<FormData | null> {
  const form =
    body instanceof FormData
      ? body
      : await new Response(body, {
          headers: { 'content-type': headers.get('content-type') ?? '' },
        }).formData()

  const converted = new FormData()
  let changed = false
  for (const [name, value] of form) {
    const file = value instanceof File ? await convertFile(value, signal, toPng) : value
    converted.append(name, file)
    changed ||= file !== value
  }
  return changed ? converted : null
}

async function convertFile(
  file: File,
  signal: AbortSignal | null | undefined,
  toPng: typeof drawAsPng,
): Promise<File> {
  const type = await typeOfFile(file)
  const { name, lastModified } = file
  const typed = type === file.type ? file : new File([file], name, { type, lastModified })
  if (type === 'image/avif' || type === 'image/svg+xml') return toPng(typed, signal)
  const medium = type.split('/')[0]
  const most = medium in largest ? largest[medium as keyof typeof largest] : largest.other
  // The server would read all of a long film before it refuses it.
  if (file.size > bytesOf(most)) throw new Error(`素材不能超过 ${most} MB`)
  return typed
}

/** Logos often have a `viewBox` alone. It is their natural size; browsers make them 150 pixels high. */
async function sizedDrawing(file: File): Promise<Blob> {
  const type = 'image/svg+xml'
  const drawing = new DOMParser().parseFromString(await file.text(), type)
  const root = drawing.documentElement
  const hasSide = (name: string) => /^\s*[\d.]+\s*[a-z]*\s*$/i.test(root.getAttribute(name) ?? '')
  const box = (root.getAttribute('viewBox') ?? '').trim().split(/[\s,]+/)
  const [width, height] = box.slice(2).map(Number)
  if (hasSide('width') || hasSide('height') || !(width > 0 && height > 0)) {
    return new Blob([file], { type })
  }
  root.setAttribute('width', `${width}`)
  root.setAttribute('height', `${height}`)
  return new Blob([new XMLSerializer().serializeToString(drawing)], { type })
}

async function drawAsPng(file: File, signal?: AbortSignal | null): Promise<File> {
  signal?.throwIfAborted()
  const most = largest.image
  if (file.size > bytesOf(most)) throw new Error(`图片不能超过 ${most} MB，请缩小文件后重试。`)

  const address = URL.createObjectURL(
    file.type === 'image/svg+xml' ? await sizedDrawing(file) : file,
  )
  const canvas = document.createElement('canvas')
  try {
    const image = new Image()
    image.src = address
    await image.decode().catch(() => {
      throw new Error(`无法读取图片“${file.name}”，请确认文件完整或先另存为 PNG。`)
    })
    signal?.throwIfAborted()

    const { naturalWidth: width, naturalHeight: height } = image
    if (!(width > 0 && height > 0)) throw new Error('图片尺寸无效，无法导入。')
    if (width * height > maxPixels) {
      throw new Error(`图片不能超过 ${maxPixels / 10_000} 万像素，请缩小尺寸后重试。`)
    }

    canvas.width = width
    canvas.height = height
    canvas.getContext('2d')?.drawImage(image, 0, 0)
    const png = await new Promise<Blob | null>(done => canvas.toBlob(done, 'image/png'))
    signal?.throwIfAborted()
    if (!png) throw new Error(`图片“${file.name}”转换为 PNG 失败，请重试或先另存为 PNG。`)
    if (png.size > bytesOf(most)) {
      throw new Error(`转换后的 PNG 超过 ${most} MB，请缩小图片后重试。`)
    }

    const name = `${file.name.replace(/\.[^.]*$/, '')}.png`
    return new File([png], name, { type: 'image/png', lastModified: file.lastModified })
  } finally {
    URL.revokeObjectURL(address)
    // Browsers keep the pixels until the element is collected, unless it has no size.
    canvas.width = 0
    canvas.height = 0
  }
}
