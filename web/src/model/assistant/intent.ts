/** What a wish to the assistant asks for, told by its words alone: no call, and so no cost. */

const comparing = /比较|对比|对照|差异|划像|叠放|堆叠/

const aboutImages =
  /裁切|裁剪|截取|识别|提取|参考图|图中|图里|画面里|这是什么|这张|这些图|(?:画布|右侧|左侧|右边|左边|上面|下面|分析|描述|看看).{0,12}(?:图|照片|素材|画面)/

const aboutSelection = /图|照片|这张|这个|选中|所选/

const change =
  /改为|改成|换成|换为|替换|调整|变成|修改|去掉|去除|保留|加上|移除|调亮|调暗|换个|换背景|参考这张图|相似图|再[亮暗冷暖]一点/

const greeting = /^(你好|您好|嗨|hello|hi)[！!。？?\s]*$/i

const ideasOnly =
  /(?:列|推荐|介绍|有哪些|选几个|给我几个).{0,20}(?:风格|方案|方向)|先.{0,6}(?:讨论|聊聊|别生成|不生成)/

export const wantsComparison = (text: string): boolean => comparing.test(text)

/** Speaks of pictures that the user did not point at. */
export const mentionsImages = (text: string): boolean =>
  wantsComparison(text) || aboutImages.test(text)

/** Wants something else in a picture, which need not be named: “把天空改成紫色”. */
export const asksForChange = (text: string): boolean => change.test(text)

/** Speaks of a picture or of what is selected. */
export const mentionsSelection = (text: string): boolean =>
  aboutSelection.test(text) || mentionsImages(text) || asksForChange(text)

const backwards =
  /刚才|刚刚|之前|上面|上述|前面|上一[个版次]|上次|你[说提给推]|建议|继续|接着|同样|第\s*[一二三四五六七八九十\d]+\s*[个种点条版款项套]|(?:方案|方向|选项|风格)\s*(?:[一二三四五六\d]|[A-E](?![a-z]))/i

/** Words that only the conversation so far explains. */
export const refersBack = (text: string): boolean => backwards.test(text)

export const isGreeting = (text: string): boolean => greeting.test(text.trim())

/** Nothing that should cost more than an answer. */
export const isSmallTalk = (text: string): boolean => isGreeting(text) || ideasOnly.test(text)

const forbidsWork =
  /(?:别|不要|不用|无需|不必|不)(?:直接|实际|再)?(?:生成|执行|生图|出图|改图|画图|动手|操作|(?:修改|改动|改|画)(?=画布|原图|图片|[，,。！!\s]|$))/

const wantsPrompt =
  /(?:写|生成|反推|优化|提取|只给|只要|输出|给我(?!按|用|根据|参考)).{0,16}(?:提示词|\bprompt\b)/i

const thenMakes = /(?:然后|接着|并且?|再)(?:帮我|为我)?(?:生成|画一|制作|改成|换成|换背景|设计一)/

const asksForWords =
  /请问|咨询|怎么|如何|什么|哪[种些个里]|怎样|分析|解释|点评|讨论|聊聊|帮我看看|(?:给|有|提).{0,8}建议|^(?:how|why|what)\b/i

const question = /[?？]|(?:吗|呢)[。！!]*$/
const makes = /生成|画(?!布|面)|做|改|换|调|去掉|移除|删除|裁切|加上/
const politely = /帮我|给我|能不能|可以吗|行吗/

const wantsPlan = /先.{0,10}(?:计划|方案|步骤)|规划|(?:做|给|制定).{0,6}计划|等我确认|确认后再|批量/

const wantsSeveral =
  /(?:生成|画(?!布|面)|做|设计|制作|来|出|给我).{0,10}(?:一组|一整?套|系列|(?:[2-9]|[1-9]\d+|[两二三四五六七八九十几多])\s*(?:张|版|套|款|个版本))/

export type TurnMode = 'discuss' | 'plan' | 'run'

/** How a wish is meant when the user leaves that to the assistant. */
export function guessMode(wish: string): TurnMode {
  const text = wish.trim().replace(/\s+/g, ' ')
  if (!text || forbidsWork.test(text) || wantsPrompt.test(text)) return 'discuss'
  if (!thenMakes.test(text) && asksForWords.test(text)) return 'discuss'
  const isRequest = makes.test(text) && politely.test(text)
  if (question.test(text) && !isRequest) return 'discuss'
  if (wantsPlan.test(text) || wantsSeveral.test(text)) return 'plan'
  return isSmallTalk(text) ? 'discuss' : 'run'
}
