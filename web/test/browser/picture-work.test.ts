import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import { addressOf, openPage } from './chromium'

/** Work on whole pictures, in the worker. */
let page: Page & { problems: string[] }

beforeEach(async () => {
  page = await openPage()
  await page.goto(addressOf('/src/ui/gallery.html'))
  await page.addScriptTag({ type: 'module', url: '/picture-tools.js' })
})

test('an object is erased where it was selected, and the source stays as it is elsewhere', async () => {
  const answer = await page.evaluate(async () => {
    const { work, halves, read } = window.tools
    const size = { width: 40, height: 20 }
    const source = await halves(40, 20, 'rgb(200, 0, 0)')
    const mask = await halves(40, 20, '#000', '#fff')
    const edited = await halves(80, 40, 'rgb(0, 0, 250)')
    const hard = await work('composeErase', [source, edited, mask, size, 0])
    const soft = await work('composeErase', [source, edited, mask, size, 25])
    const wide = await halves(84, 40, '#00f')
    const refusal = await work('composeErase', [source, wide, mask, size, 0]).catch(String)
    return [
      ...(await read(hard, [0, 0], [19, 10], [20, 10])),
      ...(await read(soft, [19, 10], [20, 10], [39, 19])),
      refusal,
    ]
  })
  expect(answer).toEqual([
    '40×20',
    [200, 0, 0, 255],
    [200, 0, 0, 255],
    [0, 0, 250, 255],
    '40×20',
    [200, 0, 0, 255],
    [195, 0, 7, 255],
    [0, 0, 250, 255],
    'Error: 模型返回的画幅与原图不一致，无法安全对齐，请调整模型后重新生成',
  ])
})

test('a picture that is to be enlarged goes out in its frame', async () => {
  const answer = await page.evaluate(async () => {
    const { work, halves, read } = window.tools
    const source = await halves(40, 20, 'rgb(200, 0, 0)')
    const margins = { left: 0, right: 20, top: 10, bottom: 0 }
    const { image, mask, aspectRatio } = await work('drawOutpaintFrame', [source, margins])
    const places: [number, number][] = [
      [0, 10],
      [0, 9],
      [40, 10],
    ]
    return [aspectRatio, ...(await read(image, ...places)), ...(await read(mask, ...places))]
  })
  const [red, grey, white, clear] = [
    [200, 0, 0, 255],
    [240, 240, 240, 255],
    [255, 255, 255, 255],
    [0, 0, 0, 0],
  ]
  const frame = ['60:30', '60×30', red, grey, grey]
  expect(answer).toEqual([...frame, '60×30', white, clear, clear])
})

test('selections go out in the form that a model takes', async () => {
  const answer = await page.evaluate(async () => {
    const { work, halves, read } = window.tools
    const size = { width: 100, height: 60 }
    const rect = { x: 50, y: 0, width: 50, height: 60 }
    const selection = { tool: 'rectangle' as const, rect, strokes: [] }
    const small = { x: 20.5, y: 10.25, width: 29.5, height: 19.75 }
    const drawn = await work('drawSelection', [size, { ...selection, rect: small }])
    const mask = await halves(100, 60, '#000', '#fff')
    const source = await halves(100, 60, 'rgb(10, 200, 10)')
    const fading = await work('previewFeather', [size, selection, 10])
    const marks = [{ id: 'a', index: 1, x: 30, y: 30, note: '' }]
    return [
      drawn.place,
      ...(await read(drawn.mask, [0, 5], [5, 0], [5, 5])),
      ...(await read(await work('makeNativeMask', [mask, size]), [49, 5], [50, 5])),
      ...(await read(await work('drawVeil', [source, mask, size]), [49, 5], [50, 5])),
      ...(await read(await work('drawMarks', [source, size, marks]), [5, 5], [20, 30])),
      ...(await read(fading, [49, 30], [52, 30], [70, 30])),
    ]
  })
  expect(answer).toEqual([
    { of: { width: 100, height: 60 }, x: 20, y: 10 },
    '30×20',
    [128, 128, 128, 255],
    [191, 191, 191, 255],
    [255, 255, 255, 255],
    '100×60',
    [255, 255, 255, 255],
    [0, 0, 0, 0],
    '100×60',
    [10, 200, 10, 255],
    [100, 140, 26, 255],
    '100×60',
    [10, 200, 10, 255],
    [227, 78, 66, 255],
    '100×60',
    [0, 0, 0, 0],
    [16, 162, 132, 110],
    [0, 0, 0, 0],
  ])
})

test('a region comes back into its picture, and layers lie over each other', async () => {
  const answer = await page.evaluate(async () => {
    const { work, halves, read } = window.tools
    const source = await halves(40, 20, '#fff')
    const edited = await halves(100, 100, '#000')
    const rect = { x: 10, y: 5, width: 10, height: 10 }
    const image = await work('stitchRegion', [source, edited, rect, 0])
    const corner = { x: 30, y: 10, width: 10, height: 10 }
    const cut = await work('stitchRegion', [source, edited, corner, 25])
    const clear = await halves(40, 20, 'transparent')
    const white = await halves(40, 40, '#fff')
    const onClear = await work('stitchRegion', [clear, white, rect, 25])
    const refusals = [
      await work('stitchRegion', [source, edited, { ...rect, x: 35 }, 0]).catch(String),
      await work('stitchRegion', [source, source, rect, 0]).catch(String),
    ]
    const layer = await halves(40, 20, 'transparent', '#f00')
    return [
      ...(await read(image, [9, 5], [10, 5], [19, 14], [20, 14])),
      ...(await read(cut, [30, 15], [39, 15], [39, 19])),
      ...(await read(onClear, [9, 10], [11, 10], [15, 10])),
      ...refusals,
      ...(await read(
        await work('flatten', [[source, layer], { width: 40, height: 20 }]),
        [0, 0],
        [39, 0],
      )),
    ]
  })
  const [white, black, red] = [
    [255, 255, 255, 255],
    [0, 0, 0, 255],
    [255, 0, 0, 255],
  ]
  expect(answer).toEqual([
    '40×20',
    white,
    black,
    black,
    white,
    // Soft towards the picture, not towards its edges.
    '40×20',
    [228, 228, 228, 255],
    black,
    black,
    '40×20',
    [0, 0, 0, 0],
    [255, 255, 255, 165],
    white,
    'Error: 选区超出当前原图尺寸，请重新框选区域',
    'Error: 模型返回的画幅与选区不一致，结果已保留，未拼贴',
    '40×20',
    white,
    red,
  ])
  expect(page.problems).toEqual([])
})

test('work that nobody waits for ends', async () => {
  const answer = await page.evaluate(async () => {
    const { work } = window.tools
    const controller = new AbortController()
    const waiting = work('flatten', [[], { width: 1, height: 1 }], controller.signal)
    controller.abort()
    return waiting.catch(error => error.name)
  })
  expect(answer).toBe('AbortError')
})
