import { expect, test } from 'vitest'
import {
  guessMode,
  isSmallTalk,
  mentionsImages,
  mentionsSelection,
  refersBack,
  wantsComparison,
} from './intent'

/** Each rule hit, and beside it a wish that just misses it. */
test.each([
  // Nothing to do.
  ['', 'discuss'],
  ['   \n ', 'discuss'],
  // Work that is forbidden.
  ['别生成', 'discuss'],
  ['把标题放大，不要改图片', 'discuss'],
  ['不用改，颜色很好', 'discuss'],
  ['不要直接执行', 'discuss'],
  ['不要改变构图，把天空换成晚霞', 'run'],
  ['不画人物，只留风景', 'run'],
  // Words for a model instead of a picture.
  ['写一段产品海报的提示词', 'discuss'],
  ['优化这段 Prompt', 'discuss'],
  ['给我按提示词画一只猫', 'run'],
  // Questions for knowledge, unless something is to be made afterwards.
  ['分析这张图的光线', 'discuss'],
  ['分析这张图，然后生成一张同风格的海报', 'run'],
  ['给些排版上的建议', 'discuss'],
  ['How does this work', 'discuss'],
  ['Show how it works', 'run'],
  // Questions that are polite requests.
  ['这个颜色好看吗', 'discuss'],
  ['这样可以吗？', 'discuss'],
  ['能不能把背景换成蓝色？', 'run'],
  ['能不能再暗一点？', 'discuss'],
  ['换成蓝色？', 'discuss'],
  ['帮我看一下画布？', 'discuss'],
  // Plans and series.
  ['先给我一个方案', 'plan'],
  ['批量换背景', 'plan'],
  ['画一组四季插画', 'plan'],
  ['生成3张海报', 'plan'],
  ['生成 12 张海报', 'plan'],
  ['来两版封面', 'plan'],
  ['生成1张海报', 'run'],
  ['整理画布上的两张图', 'run'],
  // Ideas before pictures.
  ['推荐几种插画风格', 'discuss'],
  ['先聊聊配色', 'discuss'],
  ['你好！', 'discuss'],
  ['你好，画一只猫', 'run'],
  ['画一只戴帽子的猫', 'run'],
])('“%s” means %s', (wish, mode) => expect(guessMode(wish)).toBe(mode))

test.each([
  ['对比这两版', true, true],
  ['看看右边那组照片', false, true],
  ['图里的人是谁', false, true],
  ['右边放一段说明', false, false],
  ['画一张海报', false, false],
])('“%s” speaks of pictures on the canvas', (text, compares, speaks) => {
  expect([wantsComparison(text), mentionsImages(text)]).toEqual([compares, speaks])
})

test.each([
  [' Hello! ', true],
  ['hi there', false],
  ['给我几个海报方向', true],
  ['给我几个苹果', false],
  ['先别生成', true],
])('“%s” is small talk: %s', (text, expected) => expect(isSmallTalk(text)).toBe(expected))

test.each([
  ['把天空改成紫色', true],
  ['这张再亮一点', true],
  ['画一只橘猫', false],
])('“%s” speaks of the selected picture: %s', (text, expected) =>
  expect(mentionsSelection(text)).toBe(expected),
)

test.each([
  ['按第二个方向改这张图', true],
  ['就用方案 B', true],
  ['继续', true],
  ['把背景换成海边', false],
  ['换成 cyberpunk 风格 dark', false],
])('“%s” refers back: %s', (text, expected) => expect(refersBack(text)).toBe(expected))
