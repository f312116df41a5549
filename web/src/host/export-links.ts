import { desktopCommand, type Shell } from './shell'
import { decodePart, parseUrl } from './url'

/** In the desktop window download links save through the shell; a web view has no download bar. */
export function saveExportLinks(shell: Shell, onMediaRequired: () => void): void {
  document.addEventListener(
    'click',
    event => {
      if (event.defaultPrevented || !(event.target instanceof Element)) return
      const anchor = event.target.closest<HTMLAnchorElement>('a[href]')
      const file = anchor && exportedFile(anchor.href, anchor.getAttribute('download'))
      if (!file) return
      event.preventDefault()
      desktopCommand(shell, 'exportFile', file).catch((error: Error) => {
        if (error.message.includes('MEDIA_TOOLS_REQUIRED')) onMediaRequired()
        else window.alert(`导出失败：${error.message}`)
      })
    },
    true,
  )
}

/** What the shell saves for a link, or null when the link is not a download from the program's API. */
export function exportedFile(
  address: string,
  download: string | null,
  pageOrigin = window.location.origin,
): { url: string; filename: string } | null {
  const url = parseUrl(address, pageOrigin)
  if (!url || url.origin !== pageOrigin || !/^https?:$/.test(url.protocol)) return null
  if (!url.pathname.startsWith('/api/')) return null
  if (download === null && url.searchParams.get('download') !== '1') return null
  const segment = url.pathname.slice(url.pathname.lastIndexOf('/') + 1)
  return { url: url.href, filename: download || decodePart(segment) || '导出文件' }
}
