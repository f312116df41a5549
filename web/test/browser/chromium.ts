import type { Browser, BrowserContextOptions, Page } from 'playwright-core'
import { afterAll } from 'vitest'
import { launchChromium, pageOptions } from './launch'

let browser: Browser | undefined

/** A fresh page of Debian's Chromium; errors that it reports fail the test that reads `problems`. */
export async function openPage(
  options: BrowserContextOptions = {},
): Promise<Page & { problems: string[] }> {
  browser ??= await launchChromium()
  const context = await browser.newContext({ ...pageOptions, ...options })
  const page = Object.assign(await context.newPage(), { problems: [] as string[] })
  page.on('pageerror', error => page.problems.push(String(error)))
  page.on('console', message => {
    if (message.type() === 'error') page.problems.push(message.text())
  })
  return page
}

afterAll(async () => {
  await browser?.close()
  browser = undefined
})
