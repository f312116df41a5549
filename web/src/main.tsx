// First, so that every other style sheet stands above the ground rules.
import './ui/tokens.css'
import './ui/base.css'

import { createRoot } from 'react-dom/client'
import { makeRuntime } from './host/runtime'
import { prepareHost } from './host/start'
import { App } from './pages/App'
import { ignoreHeldEnter } from './ui/keys'
import { followMotionPreference } from './ui/motion'
import { ignoreStrayClicks } from './ui/stray-clicks'

async function start(root: HTMLElement): Promise<void> {
  const fail = (error: unknown) => {
    console.error('桌面界面启动失败', error)
    root.textContent = '软件界面启动失败，请重启后再试。'
    root.setAttribute('role', 'alert')
  }
  try {
    await prepareHost()
    followMotionPreference()
    ignoreHeldEnter()
    ignoreStrayClicks()
    // React reports a fault before it empties the root.
    const onUncaughtError = (error: unknown) => setTimeout(fail, 0, error)
    createRoot(root, { onUncaughtError }).render(<App runtime={makeRuntime()} />)
  } catch (error) {
    fail(error)
  }
}

const root = document.getElementById('root')
if (root) start(root)
