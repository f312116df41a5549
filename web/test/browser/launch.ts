import { type Browser, chromium } from 'playwright-core'

/** Debian's Chromium; Playwright brings none of its own. */
export function launchChromium(): Promise<Browser> {
  return chromium.launch({
    executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium',
    args: ['--no-sandbox'],
    // Without a locale it drops the Chinese names of downloads. Fonts are chosen as in a Chinese session.
    env: { ...process.env, LC_ALL: 'C.UTF-8', FC_LANG: 'zh-cn' },
  })
}

export const pageOptions = { viewport: { width: 1440, height: 900 }, locale: 'zh-CN' }
