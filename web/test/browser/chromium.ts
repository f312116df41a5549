import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Browser, BrowserContextOptions, Page } from 'playwright-core'
import { afterAll, afterEach, inject } from 'vitest'
import { launchChromium, pageOptions } from './launch'

const screenshots = join(import.meta.dirname, '../../../build/failed-tests')

let browser: Browser | undefined
let opened: (Page & { problems: string[] })[] = []

/** Where the page is served without the program; its API has to be played. */
export const addressOf = (path: string) => inject('pages') + path

/** A fresh page of Debian's Chromium; errors that it reports fail the test that reads `problems`. */
export async function openPage(
  options: BrowserContextOptions = {},
): Promise<Page & { problems: string[] }> {
  browser ??= await launchChromium()
  const context = await browser.newContext({ ...pageOptions, ...options })
  // On a busy machine even a page that does nothing may take half a minute to open.
  context.setDefaultTimeout(60_000)
  const page = Object.assign(await context.newPage(), { problems: [] as string[] })
  page.on('pageerror', error => page.problems.push(String(error)))
  page.on('console', message => {
    if (message.type() === 'error') page.problems.push(message.text())
  })
  opened.push(page)
  return page
}

/** Waits until the page has stored all that was done on it. */
export async function allStored(page: Page): Promise<void> {
  // Whatever would be lost with the page cancels the event.
  await page.waitForFunction(() =>
    window.dispatchEvent(new Event('beforeunload', { cancelable: true })),
  )
}

/** Waits until the program is placing an order of the page. Whoever stops it sooner may have ordered nothing. */
export async function orderUnderWay(page: Page): Promise<void> {
  await page.waitForResponse(
    answer => answer.url().includes('/api/generate/progress') && answer.ok(),
  )
}

/** Closes the pages of a test, so that they take no time from the next one. Shows those of a failed test first. */
afterEach(async ({ task }) => {
  for (const [index, page] of opened.entries()) {
    if (task.result?.state === 'fail') {
      mkdirSync(screenshots, { recursive: true })
      const path = join(screenshots, `${task.id}-${index + 1}.png`)
      await page
        .screenshot({ path, timeout: 20_000 })
        .catch(error => page.problems.push(String(error)))
      console.error([`${page.url()} when the test failed: ${path}`, ...page.problems].join('\n'))
    }
    await page.context().close()
  }
  opened = []
})

afterAll(async () => {
  await browser?.close()
  browser = undefined
})
