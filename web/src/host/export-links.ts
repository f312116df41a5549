import { exportFile, type Shell } from './shell'
import { decodePart, parseUrl } from './url'

/** The shell would find rarer ones, and neither it nor a browser any for a title with a dot in it. */
const usualEndings: Readonly<Record<string, string>> = {
  'audio/mpeg': '.mp3',
  'audio/wav': '.wav',
  'image/gif': '.gif',
  'image/jpeg': '.jpg',
  'image/png': '.png',
  'image/webp': '.webp',
  'video/mp4': '.mp4',
  'video/webm': '.webm',
}

/**
 * In the desktop window links to files save through the shell: a web view has no download bar, and a file of its own
 * would take the place of the program.
 */
export function saveExportLinks(shell: Shell, onMediaRequired: () => void): void {
  document.addEventListener(
    'click',
    event => {
      if (event.defaultPrevented || !(event.target instanceof Element)) return
      const anchor = event.target.closest<HTMLAnchorElement>('a[href]')
      const file = anchor && exportedFile(anchor.href, anchor.getAttribute('download'))
      if (!file) return
      event.preventDefault()
      named(file)
        .then(complete => exportFile(shell, complete))
        .catch((error: Error) => {
          if (error.message.includes('MEDIA_TOOLS_REQUIRED')) onMediaRequired()
          else window.alert(`导出失败：${error.message}`)
        })
    },
    true,
  )
}

interface ExportedFile {
  url: string
  filename: string
}

const hasEnding = (name: string) => /\.[a-z]\w{1,4}$/i.test(name)

/** A name with the usual ending of its type, when it has none. */
export const withEnding = (name: string, type = '') =>
  hasEnding(name) ? name : name + (usualEndings[type] ?? '')

async function named(file: ExportedFile): Promise<ExportedFile> {
  if (hasEnding(file.filename)) return file
  const answer = await fetch(file.url, { method: 'HEAD' }).catch(() => undefined)
  const type = answer?.headers.get('content-type') ?? undefined
  return { ...file, filename: withEnding(file.filename, type) }
}

/** What the shell saves for a link, or null when the link leads to no file of the program's API. */
export function exportedFile(
  address: string,
  download: string | null,
  pageOrigin = window.location.origin,
): ExportedFile | null {
  const url = parseUrl(address, pageOrigin)
  if (!url || url.origin !== pageOrigin || !/^https?:$/.test(url.protocol)) return null
  if (!url.pathname.startsWith('/api/')) return null
  const segment = url.pathname.slice(url.pathname.lastIndexOf('/') + 1)
  const name = download || decodePart(segment) || '导出文件'
  return { url: url.href, filename: name.replace(/[<>:"/\\|?*]/g, '_') }
}
