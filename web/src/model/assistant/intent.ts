/** What a wish to the assistant asks for, told by its words alone: no call, and so no cost. */

const comparing = /比较|对比|对照|差异|划像|叠放|堆叠/

const aboutImages =
  /裁切|裁剪|截取|识别|提取|参考图|图中|图里|画面里|这是什么|这张|这些图|(?:画布|右侧|左侧|右边|左边|上面|下面|分析|描述|看看).{0,12}(?:图|照片|素材|画面)/

/** “画一张海报”, but not “画得细一点”, “再来一张，去掉文字” or “给她画一顶帽子”. */
const drawing =
  /^[请帮忙麻烦给我你能可以不想再另外，,\s]*(?:画(?![成面布质风里中得框家])|(?:生成|设计|制作|做|来|出|要)(?=[一两几三四五六\d个张幅]))(?![一两几]?[张个幅只]?[，,。！!])/

const pointing = /这|原图|照片|选中|所选|参考|刚才|类似|相似|同款|一样|更|[他她它]的/

const change =
  /改为|改成|换成|换为|替换|调整|变成|修改|去掉|去除|保留|加上|移除|调亮|调暗|换个|换背景|参考这张图|相似图|再[亮暗冷暖]一点|[变太][亮暗]/

const greeting = /^(你好|您好|嗨|hello|hi)[！!。？?\s]*$/i

const ideasOnly =
  /(?:列|推荐|介绍|有哪些|选几个|给我几个).{0,20}(?:风格|方案|方向)|先.{0,6}(?:讨论|聊聊|别生成|不生成)/

export const wantsComparison = (text: string): boolean => comparing.test(text)

/** Speaks of pictures that the user did not point at. */
export const mentionsImages = (text: string): boolean =>
  wantsComparison(text) || aboutImages.test(text)

/** Begins with what is to happen to a picture that is there: “做成海报，加上标题”, but not “新年海报，加上标题”. */
export const beginsWithChange = (text: string): boolean => {
  const [first] = text.split(/[，,。]/)
  return change.test(first) || pointing.test(first) || /^把|[做画]成/.test(first)
}

/**
 * Wants a new picture. What is to be added or left out belongs to that one: “画一张海报，加上标题”, but not “来一张去掉背景的”.
 */
const asksForNew = (text: string): boolean =>
  drawing.test(text) && !pointing.test(text) && !beginsWithChange(text)

/** Wants something else in a picture, which need not be named: “把天空改成紫色”. */
export const asksForChange = (text: string): boolean => change.test(text) && !asksForNew(text)

/** Says that nothing is to be changed yet: “先别改”. “别改构图” forbids only a part. */
export const forbidsChange = (text: string): boolean =>
  /先(?:别|不要|不用)|(?:别|不要|不用|无需)(?:再|直接)?(?:修改|改动|改|动手|动)(?=画布|原图|[，,。！!？?\s]|$)/.test(
    text,
  )

const isGreeting = (text: string): boolean => greeting.test(text.trim())

/** Nothing that should cost more than an answer. */
export const isSmallTalk = (text: string): boolean => isGreeting(text) || ideasOnly.test(text)

const wantsPlan = /先.{0,10}(?:计划|方案|步骤)|规划|(?:做|给|制定).{0,6}计划|等我确认|确认后再|批量/

const wantsSeveral =
  /(?:生成|画(?!布|面)|做|设计|制作|来|出|给我).{0,10}(?:一组|一整?套|系列|(?:[2-9]|[1-9]\d+|[两二三四五六七八九十几多])\s*(?:张|版|套|款|个版本))/

/** How a wish is meant when the user leaves that to the assistant. Whether it is a question the model knows best. */
export const guessMode = (wish: string): 'plan' | 'run' =>
  wantsPlan.test(wish) || wantsSeveral.test(wish) ? 'plan' : 'run'
