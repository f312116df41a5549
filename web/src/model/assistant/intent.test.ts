import { expect, test } from 'vitest'
import {
  asksForChange,
  forbidsChange,
  guessMode,
  isSmallTalk,
  mentionsImages,
  wantsComparison,
} from './intent'

/** Each rule hit, and beside it a wish that just misses it. */
test.each([
  ['不要改变构图，把天空换成晚霞', 'run'],
  ['不画人物，只留风景', 'run'],
  ['给我按提示词画一只猫', 'run'],
  ['分析这张图，然后生成一张同风格的海报', 'run'],
  ['Show how it works', 'run'],
  ['能不能把背景换成蓝色？', 'run'],
  // Plans and series.
  ['先给我一个方案', 'plan'],
  ['批量换背景', 'plan'],
  ['画一组四季插画', 'plan'],
  ['生成3张海报', 'plan'],
  ['生成 12 张海报', 'plan'],
  ['来两版封面', 'plan'],
  ['生成1张海报', 'run'],
  ['整理画布上的两张图', 'run'],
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
  ['你觉得怎么样？先别改', true],
  ['只看看，不要动画布', true],
  ['不要改！', true],
  ['换成晚霞，别改构图', false],
  ['优先不锈钢', false],
])('“%s” forbids changes: %s', (text, expected) => expect(forbidsChange(text)).toBe(expected))

test.each([
  ['把天空改成紫色', true],
  ['把这一页变暗', true],
  ['颜色会不会太暗', true],
  ['再来一张，去掉文字', true],
  ['给她画一顶帽子，去掉眼镜', true],
  ['画一张她的侧面，保留发型', true],
  ['来一张去掉背景的', true],
  ['画一张海报，加上标题', false],
  ['画一只橘猫', false],
])('“%s” asks for a change: %s', (text, expected) => expect(asksForChange(text)).toBe(expected))
