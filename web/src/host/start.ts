import { answerCloseQuestions } from './close-check'
import { findConnection } from './connection'
import { saveExportLinks } from './export-links'
import { wrapFetch } from './fetch'
import { mediaUrlMaker } from './media-url'
import { guardHistory } from './router'
import { desktopCommand, makeAppearanceBridge, makeDesktopBridge, type Shell } from './shell'
import { applyTheme, storedTheme } from './theme'

/** Makes the page ready for its first render: calls carry the token, the shell answers, colours are set. */
export async function prepareHost(): Promise<void> {
  const pageOrigin = window.location.origin
  const connection = findConnection()
  const onMediaRequired = () => window.dispatchEvent(new Event('lumetra:media-required'))

  window.fetch = wrapFetch({
    send: window.fetch.bind(window),
    pageOrigin,
    connection,
    onMediaRequired,
  })
  window.marvellumMediaUrl = mediaUrlMaker(pageOrigin, connection)
  guardHistory()
  if (window.lumetraShell) await connectShell(window.lumetraShell, onMediaRequired)
  applyTheme(storedTheme())
}

async function connectShell(shell: Shell, onMediaRequired: () => void): Promise<void> {
  const appearance = makeAppearanceBridge(shell)
  window.marvellumDesktop = makeDesktopBridge(shell)
  window.marvellumAppearance = appearance
  answerCloseQuestions(shell)
  try {
    const { theme } = await desktopCommand<{ theme: string }>(shell, 'getAppearance')
    if (theme === 'light' || theme === 'dark') appearance.initialTheme = theme
  } catch (error) {
    console.error('无法读取外观偏好', error)
  }
  saveExportLinks(shell, onMediaRequired)
}
