import { toGraph } from '../../model/geometry/view'
import type { Editor } from '../editor'
import { importFiles } from './import'

const imageName = /\.(png|jpe?g|webp|gif|bmp|avif|svg|tiff?)$/i
const fetchTimeout = 15_000
const unreadable = '无法读取这张网页图片，请先下载到本地再拖入'

/** Firefox tells an address by its own type alone, with the title in the next line. */
const addressTypes = ['text/uri-list', 'text/x-moz-url']

/** Whether a drag carries something that could be a picture or a file. */
export function carriesMedia({ types }: DataTransfer): boolean {
  return ['Files', ...addressTypes, 'text/html'].some(type => types.includes(type))
}

function droppedFiles(data: DataTransfer): File[] {
  if (data.files.length > 0) return [...data.files]
  return [...data.items].flatMap(item => (item.kind === 'file' && item.getAsFile()) || [])
}

/** The address of a picture that was dragged out of another page. */
function droppedAddress(data: DataTransfer): string | undefined {
  const page = new DOMParser().parseFromString(data.getData('text/html'), 'text/html')
  const source = page.querySelector('img[src]')?.getAttribute('src')
  const listed = addressTypes
    .map(type => data.getData(type))
    .join('\n')
    .split(/\r?\n/)
    .find(line => line && !line.startsWith('#'))
  const address = (source ?? listed ?? '').trim()
  if (address.startsWith('data:image/')) return address
  if (!/^https?:\/\//.test(address)) return undefined
  return source || imageName.test(address.split(/[?#]/)[0]) ? wholePicture(address) : undefined
}

/** A small picture of this program, such as a result in the conversation, stands for the whole one. */
function wholePicture(address: string): string {
  const url = new URL(address)
  const isSmall = url.origin === location.origin && !url.searchParams.has('cover')
  if (isSmall) url.searchParams.delete('thumb')
  return url.href
}

function nameOf(address: string): string {
  // Pictures of this program have an id for a name.
  const isNamed = /^https?:/.test(address) && !address.startsWith(`${location.origin}/`)
  const name = isNamed ? new URL(address).pathname.split('/').pop() : ''
  try {
    return decodeURIComponent(name ?? '') || '拖入的图像'
  } catch {
    return name || '拖入的图像'
  }
}

async function fetchPicture(request: typeof fetch, address: string): Promise<File> {
  try {
    const answer = await request(address, {
      credentials: 'omit',
      referrerPolicy: 'no-referrer',
      signal: AbortSignal.timeout(fetchTimeout),
    })
    const type = answer.headers.get('content-type') ?? ''
    if (!answer.ok || !type.startsWith('image/')) throw new Error(unreadable)
    return new File([await answer.blob()], nameOf(address), { type: type.split(';')[0] })
  } catch {
    throw new Error(unreadable)
  }
}

/** Puts dropped files or a picture of another page where they were let go. */
export function importDrop(editor: Editor, event: DragEvent): void {
  const { dataTransfer: data } = event
  if (!data) return
  const { viewport, request } = editor
  const at = toGraph(viewport.pointOf(event), viewport.shown)
  const files = droppedFiles(data)
  const address = files.length > 0 ? undefined : droppedAddress(data)
  if (files.length > 0) importFiles(editor, files, { at })
  else if (address) {
    importFiles(
      editor,
      fetchPicture(request, address).then(file => [file]),
      { at },
    )
  } else editor.notify('没有读取到可导入的图片，请先下载到本地再拖入')
}
