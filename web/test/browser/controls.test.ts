import type { Page } from 'playwright-core'
import { beforeEach, describe, expect, test } from 'vitest'
import { accessibilityFaults } from './accessibility'
import { addressOf, openPage } from './chromium'

let page: Page & { problems: string[] }

beforeEach(async () => {
  page = await openPage()
  await page.goto(addressOf('/src/ui/gallery.html'))
  await page.locator('.gallery').waitFor()
})

const focusedText = () => page.evaluate(() => document.activeElement?.textContent)
const part = (name: string) => page.getByRole('region', { name, exact: true })

describe('select', () => {
  const model = () => part('字段').getByRole('combobox', { name: '模型', exact: true })
  const list = () => page.getByRole('listbox')

  test('is worked by keys alone', async () => {
    await model().focus()
    await page.keyboard.press('ArrowDown')
    expect(await focusedText()).toContain('Nano Banana Pro')
    await page.keyboard.press('ArrowUp')
    await page.keyboard.press('ArrowUp')
    expect(await focusedText(), 'wraps').toBe('Seedance 2.5')
    await page.keyboard.type('n')
    await page.keyboard.type('n')
    expect(await focusedText(), 'one letter steps, past disabled options').toBe('Nano Banana Lite')
    await page.keyboard.press('Enter')
    await list().waitFor({ state: 'detached' })
    expect(await focusedText()).toBe('Nano Banana Lite')
    expect(await model().textContent()).toBe('Nano Banana Lite')

    await page.keyboard.press('Space')
    await page.keyboard.press('Home')
    await page.keyboard.press('Escape')
    await list().waitFor({ state: 'detached' })
    expect(await model().textContent()).toBe('Nano Banana Lite')
  })

  test('opens under a resting mouse and closes when it leaves', async () => {
    await model().hover()
    await list().waitFor()
    await page.getByRole('option', { name: 'MiniMax H3' }).hover()
    await page.waitForTimeout(300)
    expect(await list().count()).toBe(1)
    await page.mouse.move(5, 5)
    await list().waitFor({ state: 'detached' })

    await part('字段').getByRole('combobox', { name: '分辨率' }).hover()
    await page.waitForTimeout(200)
    expect(await list().count()).toBe(0)
  })

  test('cannot be opened without an enabled option', async () => {
    expect(await part('字段').getByRole('combobox', { name: '没有模型' }).isDisabled()).toBe(true)
  })
})

test('a menu takes the focus, leaves out disabled entries and gives the focus back', async () => {
  const button = part('按钮').getByRole('button', { name: '更多操作' })
  await button.click()
  await page.keyboard.press('ArrowDown')
  expect(await focusedText()).toBe('删除')
  await page.keyboard.press('Escape')
  await page.getByRole('menu').waitFor({ state: 'detached' })
  expect(await button.evaluate(element => element === document.activeElement)).toBe(true)
})

describe('dialog', () => {
  test('keeps the focus inside, closes by Escape and returns it', async () => {
    const opener = part('面板').getByRole('button', { name: '编辑面板' })
    await opener.click()
    const dialog = page.getByRole('dialog', { name: '添加服务商' })
    await dialog.waitFor()
    const inside = () => dialog.evaluate(element => element.contains(document.activeElement))
    expect(
      await page.getByRole('textbox', { name: '名称' }).evaluate(e => e === document.activeElement),
    ).toBe(true)
    for (let step = 0; step < 6; step++) {
      await page.keyboard.press(step < 3 ? 'Tab' : 'Shift+Tab')
      expect(await inside()).toBe(true)
    }

    const protocol = dialog.getByRole('combobox', { name: '协议' })
    await protocol.focus()
    await page.keyboard.press('ArrowDown')
    await page.keyboard.press('Escape')
    await page.getByRole('listbox').waitFor({ state: 'detached' })
    expect(await dialog.isVisible(), 'Escape closed the list alone').toBe(true)

    await page.getByRole('textbox', { name: '名称' }).focus()
    await protocol.hover()
    await page.getByRole('listbox').waitFor()
    await page.keyboard.press('Escape')
    await page.getByRole('listbox').waitFor({ state: 'detached' })
    expect(await dialog.isVisible(), 'also when a mouse opened it').toBe(true)

    await dialog.getByRole('button', { name: '添加连接' }).focus()
    await page.keyboard.press('Tab')
    expect(await inside(), 'the last control leads to the first').toBe(true)

    await page.keyboard.press('Escape')
    await dialog.waitFor({ state: 'detached' })
    expect(await opener.evaluate(element => element === document.activeElement)).toBe(true)
    expect(await page.evaluate(() => document.body.style.overflow)).toBe('')
  })

  test('is never wider than the window', async () => {
    await page.addStyleTag({ content: '.modal { width: 3000px }' })
    await part('面板').getByRole('button', { name: '简单面板' }).click()
    const place = await page.getByRole('dialog').boundingBox()
    expect(place).toMatchObject({ x: 24, width: 1440 - 2 * 24 })
  })

  test('closes by a press beside it', async () => {
    for (const name of ['编辑面板', '简单面板']) {
      await part('面板').getByRole('button', { name }).click()
      await page.getByRole('dialog').waitFor()
      await page.mouse.click(10, 500)
      await page.getByRole('dialog').waitFor({ state: 'detached' })
    }
  })
})

describe('sortable rows', () => {
  const order = async () =>
    (await part('排序').getByRole('listitem').allTextContents()).map(text => text.slice(0, 4))
  const grip = (name: string) => part('排序').getByRole('button', { name: `移动 ${name}` })

  async function drag(name: string, distance: number, release = true) {
    const box = await grip(name).boundingBox()
    if (!box) throw new Error(`${name} is not shown`)
    const [x, y] = [box.x + 10, box.y + 10]
    await page.mouse.move(x, y)
    await page.mouse.down()
    await page.mouse.move(x, y + distance, { steps: 4 })
    if (release) await page.mouse.up()
  }

  test('take the place they are dragged to, and no other style stays behind', async () => {
    await drag('SUXI 主账号', 100)
    await expect.poll(order).toEqual(['火山方舟', 'Mini', 'SUXI', 'Toke'])
    const styles = await part('排序')
      .getByRole('listitem')
      .evaluateAll(rows => rows.map(row => row.getAttribute('style') || ''))
    expect(styles).toEqual(['', '', '', ''])
  })

  test('stay when moved too little or cancelled', async () => {
    const before = await order()
    await drag('SUXI 主账号', 4)
    await drag('火山方舟', 100, false)
    await page.keyboard.press('Escape')
    await page.mouse.up()
    await page.waitForTimeout(300)
    expect(await order()).toEqual(before)
  })

  test('move by the arrow keys', async () => {
    await grip('火山方舟').focus()
    await page.keyboard.press('ArrowUp')
    expect((await order())[0]).toBe('火山方舟')
    await page.keyboard.press('ArrowUp')
    expect((await order())[0], 'no wrapping').toBe('火山方舟')
  })
})

test('the comparison line follows the mouse and the arrow keys', async () => {
  const frame = page.getByRole('slider', { name: '参考图与生成图划像对比区域' })
  const box = await frame.boundingBox()
  if (!box) throw new Error('the frame is not shown')
  await page.mouse.move(box.x + box.width / 4, box.y + 20)
  expect(await frame.getAttribute('aria-valuenow')).toBe('25')
  await frame.focus()
  await page.keyboard.press('ArrowRight')
  expect(await frame.getAttribute('aria-valuenow')).toBe('30')
})

test('with reduced motion nothing moves and everything still opens and closes', async () => {
  await page.emulateMedia({ reducedMotion: 'reduce' })
  await part('面板').getByRole('button', { name: '编辑面板' }).click()
  expect(await page.evaluate(() => document.getAnimations().length)).toBe(0)
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await page.emulateMedia({ reducedMotion: null })
})

test.each(['light', 'dark'])('is readable and named in the %s theme', async theme => {
  await page.goto(addressOf(`/src/ui/gallery.html#${theme}`))
  await page.reload()
  await page.locator('.gallery').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  await part('面板').getByRole('button', { name: '编辑面板' }).click()
  expect(await accessibilityFaults(page)).toEqual([])
  expect(page.problems).toEqual([])
})
