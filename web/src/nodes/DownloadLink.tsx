import { Download } from 'lucide-react'
import { type MouseEvent, useRef } from 'react'
import { askForFile } from '../api/assets'
import { messageOf } from '../api/request'
import { useEditor } from '../canvas/editor'
import { withEnding } from '../host/export-links'
import { Icon } from '../ui/Icon'

interface Props {
  address: string
  name?: string
}

const longWait = 1000

/**
 * Saves a file of a card. A browser follows a download link without telling the page what became of it, so the file is
 * asked for first: an edited sound has to be made, and anything can be refused.
 */
export function DownloadLink({ address, name = '' }: Props) {
  const { request, notify } = useEditor()
  const state = useRef<'rests' | 'asks' | 'follows'>('rests')

  const follow = async (event: MouseEvent<HTMLAnchorElement>) => {
    // The desktop window has taken the click and saves the file itself.
    if (event.defaultPrevented || state.current === 'follows') return
    event.preventDefault()
    if (state.current === 'asks') return
    const link = event.currentTarget
    state.current = 'asks'
    let isTold = false
    const timer = window.setTimeout(() => {
      isTold = true
      notify('正在准备下载…')
    }, longWait)
    try {
      const type = await askForFile(request, address)
      if (name) link.download = withEnding(name, type)
      if (isTold) notify('')
      state.current = 'follows'
      link.click()
    } catch (error) {
      notify(messageOf(error, '下载失败'))
    }
    window.clearTimeout(timer)
    state.current = 'rests'
  }

  return (
    <a
      className="tool"
      href={address}
      download={name}
      title="下载文件"
      aria-label="下载文件"
      onClick={follow}
    >
      <Icon of={Download} />
    </a>
  )
}
