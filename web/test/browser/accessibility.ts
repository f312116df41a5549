import { createRequire } from 'node:module'
import type axe from 'axe-core'
import type { Page } from 'playwright-core'

const script = createRequire(import.meta.url).resolve('axe-core/axe.min.js')

/** What axe finds on the page once it rests: each broken rule with the elements that break it. */
export async function accessibilityFaults(page: Page): Promise<string[]> {
  // What is fading in has weaker colours. Signs of work never end.
  await page.waitForFunction(() =>
    document
      .getAnimations()
      .every(
        ({ playState, effect }) =>
          playState !== 'running' || effect?.getTiming().iterations === Infinity,
      ),
  )
  await page.addScriptTag({ path: script })
  const { violations } = await page.evaluate(() =>
    (window as unknown as { axe: typeof axe }).axe.run(document, {
      rules: {
        // Floating panels stand outside of the regions of the page.
        region: { enabled: false },
        // The text in a canvas's cover is a picture of the canvas, not the name of the link.
        'label-content-name-mismatch': { enabled: false },
      },
    }),
  )
  return violations.map(
    ({ id, nodes }) => `${id}: ${nodes.map(node => node.target.join(' ')).join(', ')}`,
  )
}
