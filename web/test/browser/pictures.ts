/**
 * Photographs every finished page in both themes. Run it with `scripts/pictures`; with `PICTURES=name` it takes only
 * those whose name holds that, with `SIZE=1100x700` a window of that size, into `build/pictures/1100x700`.
 */
import { mkdirSync } from 'node:fs'
import { join, relative } from 'node:path'
import type { Page } from 'playwright-core'
import { launchChromium, pageOptions } from './launch'
import { playAccount } from './played-account'
import { playSettings } from './played-settings'
import { startProgram } from './program'
import { createSampleCanvases } from './sample-canvases'
import { createSampleHistory } from './sample-history'
import { createSampleLibrary } from './sample-library'

interface Picture {
  name: string
  path: string
  /** Answers calls in place of the server, before the page opens. */
  play?: (page: Page) => Promise<unknown>
  /** Brings the page into the state to show; resolves when everything is there. */
  prepare: (page: Page) => Promise<unknown>
}

/** Opens a canvas with one picture and chooses what shall be done with it. */
async function choosePictureWord(page: Page, canvas: string, word: string): Promise<void> {
  await page.getByRole('link', { name: `打开画布 ${canvas}` }).click()
  await page.getByRole('button', { name: '适应全部对象' }).click()
  await page.locator('.face').first().click()
  await page.getByRole('button', { name: '更多图片操作' }).click()
  await page.getByRole('menuitem', { name: word, exact: true }).click()
}

/** Add a page here as soon as it is finished. */
const pictures: Picture[] = [
  {
    name: 'library',
    path: '/',
    prepare: async page => {
      await page.locator('.cover > *').first().waitFor()
      await page.getByRole('link', { name: '打开画布 海边民宿短片' }).hover()
    },
  },
  {
    name: 'editor',
    path: '/',
    prepare: async page => {
      await page.getByRole('link', { name: '打开画布 岭上白茶春季主视觉' }).click()
      // The other theme's running picture has left a request behind.
      await page.getByRole('button', { name: /^(运行|查询已有任务)$/ }).click()
      await page.getByText('结果已保存').waitFor()
      await page.getByRole('button', { name: '适应全部对象' }).click()
    },
  },
  {
    name: 'editor-running',
    path: '/',
    prepare: async page => {
      await page.getByRole('link', { name: '打开画布 岭上白茶春季主视觉' }).click()
      await page.getByRole('button', { name: '适应全部对象' }).click()
      await page.getByRole('button', { name: '运行', exact: true }).click()
      await page.getByText('生成中').first().waitFor()
    },
  },
  {
    name: 'assistant',
    path: '/',
    prepare: async page => {
      await page.getByRole('link', { name: '打开画布 岭上白茶春季主视觉' }).click()
      await page.getByRole('button', { name: '展开长对话' }).click()
      await page.getByRole('button', { name: '适应全部对象' }).click()
      const field = page.getByRole('textbox', { name: '告诉 AI 要在画布上做什么' })
      await field.pressSequentially('@茶罐')
      await page.keyboard.press('Enter')
      await field.pressSequentially('用这罐茶做一个短片的分镜')
      await page.keyboard.press('Enter')
      await page.getByRole('button', { name: '执行计划' }).waitFor()
    },
  },
  {
    name: 'canvas-not-found',
    path: '/playground/ai-edit?id=00000000-0000-4000-8000-000000000000',
    prepare: page => page.getByRole('button', { name: '上传图片' }).waitFor(),
  },
  {
    name: 'cards',
    path: '/',
    prepare: async page => {
      await page.getByRole('link', { name: '打开画布 春季广告分镜' }).click()
      await page.getByRole('button', { name: '适应全部对象' }).click()
    },
  },
  {
    name: 'crop',
    path: '/',
    prepare: async page => {
      await page.getByRole('link', { name: '打开画布 陶器上新详情页' }).click()
      await page.getByRole('button', { name: '适应全部对象' }).click()
      await page.locator('.face').click()
      await page.getByRole('button', { name: '裁剪' }).click()
      await page.getByRole('combobox', { name: '裁剪比例' }).click()
      await page.getByRole('option', { name: '1:1', exact: true }).click()
    },
  },
  {
    name: 'expand',
    path: '/',
    prepare: async page => {
      await page.getByRole('link', { name: '打开画布 夜航片头' }).click()
      // The other theme's picture has left its frame behind.
      const card = page.locator('.card')
      await card.first().waitFor()
      if ((await card.count()) > 2) {
        await card.last().click()
        await page.keyboard.press('Delete')
      }
      await page.locator('.face').last().click()
      await page.getByRole('button', { name: '扩图', exact: true }).click()
      await page.getByRole('combobox', { name: '扩图比例' }).click()
      await page.getByRole('option', { name: '1:1', exact: true }).click()
      await page.getByText(/^目标 .* 1:1/).waitFor()
    },
  },
  {
    name: 'mask-editor',
    path: '/',
    prepare: async page => {
      await choosePictureWord(page, '陶器上新详情页', '蒙版')
      await page.locator('.picture-surface img').waitFor()
      await page.getByRole('button', { name: '椭圆' }).click()
      await page.mouse.move(452, 400)
      await page.mouse.down()
      await page.mouse.move(718, 712, { steps: 4 })
      await page.mouse.up()
    },
  },
  {
    name: 'cutout',
    path: '/',
    prepare: async page => {
      await choosePictureWord(page, '陶器上新详情页', '抠图')
      await page.mouse.click(680, 430)
      await page.mouse.click(820, 460)
      await page.getByLabel('要保留的主体').fill('连同瓶里的枝条和果实')
    },
  },
  {
    name: 'erase',
    path: '/',
    prepare: async page => {
      await choosePictureWord(page, '陶器上新详情页', '擦除')
      await page.locator('.picture-surface img').waitFor()
      // The other theme's picture has left its draft behind.
      const clear = page.getByRole('button', { name: '清空选区' })
      if (await clear.isEnabled()) await clear.click()
      await page.getByLabel('画笔大小').fill('130')
      await page.mouse.move(840, 600)
      await page.mouse.down()
      await page.mouse.move(900, 620, { steps: 4 })
      await page.mouse.up()
    },
  },
  {
    name: 'layers',
    path: '/',
    prepare: async page => {
      await choosePictureWord(page, '陶器上新详情页', '分图层')
      await page.locator('.picture-surface img').first().waitFor()
    },
  },
  {
    name: 'region',
    path: '/',
    prepare: async page => {
      await page.getByRole('link', { name: '打开画布 远山局部重画' }).click()
      await page.getByTitle('双击框选局部区域').dblclick()
      await page.getByText('X:').waitFor()
      await page.getByLabel('边缘柔和度').fill('12')
    },
  },
  {
    name: 'audio-editor',
    path: '/',
    prepare: async page => {
      await page.getByRole('link', { name: '打开画布 口播与字幕流程' }).click()
      await page.getByRole('button', { name: '适应全部对象' }).click()
      await page.locator('.audio-player').dblclick({ position: { x: 40, y: 20 } })
      await page.locator('.timeline-track').click()
      await page.getByRole('button', { name: '分割音频' }).click()
      await page.getByLabel('淡入').fill('0.5')
    },
  },
  {
    name: 'settings-providers',
    path: '/settings?tab=providers',
    play: playSettings,
    prepare: page => page.getByText('管理 API 连接').waitFor(),
  },
  {
    name: 'settings-add-provider',
    path: '/settings?tab=providers',
    play: playSettings,
    prepare: async page => {
      await page.getByRole('button', { name: '添加服务商' }).click()
      await page.getByRole('button', { name: /^APIMart/ }).click()
    },
  },
  {
    name: 'settings-models',
    path: '/settings?tab=models',
    play: playSettings,
    prepare: async page => {
      await page.getByRole('button', { name: /^Nano Banana \d/ }).click()
      await page.getByRole('button', { name: 'Nano Banana Pro 主备 API' }).click()
    },
  },
  {
    name: 'settings-prices',
    path: '/settings?tab=models',
    play: playSettings,
    prepare: async page => {
      await page.getByRole('button', { name: /^Nano Banana \d/ }).click()
      await page.getByRole('button', { name: '价格设置' }).click()
    },
  },
  {
    name: 'statistics',
    path: '/generation-stats?days=30',
    prepare: page => page.getByRole('option').nth(14).hover(),
  },
  {
    name: 'statistics-tokens',
    path: '/generation-stats?view=tokens&days=30',
    prepare: page => page.getByRole('option').nth(13).hover(),
  },
  {
    name: 'statistics-calls',
    path: '/generation-stats?days=30&page=1#stats-calls',
    prepare: page => page.getByText('返回概览').waitFor(),
  },
  {
    name: 'statistics-billing',
    path: '/generation-stats?view=billing&days=30',
    play: playAccount,
    prepare: page => page.getByText('账目一致').waitFor(),
  },
  {
    name: 'history',
    path: '/history',
    prepare: page => page.locator('.work').nth(7).hover(),
  },
  {
    name: 'history-record',
    path: '/history',
    play: page => page.route('**/pending-downloads', route => route.fulfill({ json: pending })),
    prepare: async page => {
      await page
        .getByRole('button', { name: /^生成 晨雾里的远山/ })
        .first()
        .click()
      await page.getByText('重试下载图片 2').waitFor()
    },
  },
  {
    name: 'shared-library',
    path: '/',
    prepare: async page => {
      await page.getByRole('button', { name: '共享资源库' }).click()
      await page.getByRole('button', { name: /^远山底纹/ }).hover()
    },
  },
  {
    name: 'shared-library-detail',
    path: '/',
    prepare: async page => {
      await page.getByRole('button', { name: '共享资源库' }).click()
      await page.getByRole('button', { name: /^新品上架十步/ }).click()
      await page.locator('.library-stage .card').first().waitFor()
    },
  },
  {
    name: 'shared-library-publish',
    path: '/',
    prepare: async page => {
      await page.getByRole('link', { name: '打开画布 岭上白茶春季主视觉' }).click()
      await page.getByRole('button', { name: '适应全部对象' }).click()
      await page.getByText('实拍与参考').click()
      await page.getByRole('button', { name: '分享此组' }).click()
      await page.getByLabel('标签').fill('茶，主视觉，换景')
    },
  },
  {
    name: 'shared-library-managing',
    path: '/',
    prepare: async page => {
      await page.getByRole('button', { name: '共享资源库' }).click()
      await page.getByRole('button', { name: '管理' }).click()
      for (const title of ['灰绿台面', '雾山主视觉', '立春']) {
        await page.getByRole('checkbox', { name: `选择 ${title}` }).check()
      }
    },
  },
  {
    name: 'account',
    path: '/settings?tab=wallet',
    prepare: page => page.getByText('此版本尚未接入计费网关').waitFor(),
  },
  {
    name: 'account-signed-in',
    path: '/settings?tab=wallet',
    play: playAccount,
    prepare: page => page.getByText('账单流水').waitFor(),
  },
]
const pending = { urls: ['https://example.invalid/1.png', 'https://example.invalid/2.png'] }

const root = join(import.meta.dirname, '../../..')
const { SIZE: size, PICTURES: part = '' } = process.env
const folder = join(root, size ? `build/pictures/${size}` : 'docs/pictures')
const [width, height] = size?.split('x').map(Number) ?? []
const viewport = size ? { width, height } : pageOptions.viewport
mkdirSync(folder, { recursive: true })
const program = await startProgram({ withServices: true })
const browser = await launchChromium()
try {
  await createSampleCanvases(program)
  await createSampleHistory(program)
  await createSampleLibrary(program)
  const wanted = pictures.filter(({ name }) => name.includes(part))
  for (const colorScheme of ['light', 'dark'] as const) {
    const context = await browser.newContext({ ...pageOptions, viewport, colorScheme })
    const page = await context.newPage()
    await page.goto(program.startAddress)
    for (const { name, path, play, prepare } of wanted) {
      await page.unrouteAll()
      await play?.(page)
      await page.goto(program.origin + path)
      await prepare(page)
      await page.waitForFunction(() =>
        [...document.images].every(({ currentSrc, complete }) => currentSrc && complete),
      )
      // Whatever still moves comes to rest.
      await page.waitForTimeout(500)
      await page.screenshot({ path: join(folder, `${name}-${colorScheme}.png`) })
      console.log(relative(root, join(folder, `${name}-${colorScheme}.png`)))
    }
    await context.close()
  }
} finally {
  await browser.close()
  await program.stop()
}
