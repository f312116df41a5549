/** Answers of models to typical wishes, for the tests of this folder: as they come, fences and thoughts included. */

/** “给咖啡店做一张海报，再做一段短片” on an empty canvas. */
export const poster = `<think>先写文案，再出图。</think>
\`\`\`json
{"reply":"先做海报，再用它做短片。",
 "plan":{"title":"咖啡店海报与短片","steps":[{"id":"1","label":"写文案"},{"id":"2","label":"出图"}]},
 "nodes":[
  {"id":"copy","kind":"text-display","title":"文案","prompt":"清晨的咖啡店，木桌上一杯拿铁"},
  {"id":"poster","kind":"ai-image-openai","title":"海报","modelId":"gpt-image-2","aspectRatio":"3:4","resolution":"2K","quantity":2},
  {"id":"show","kind":"image-display","title":"海报结果"},
  {"id":"clip","kind":"ai-video-minimax","title":"短片","prompt":"镜头缓缓推近","modelId":"h3"}],
 "links":[
  {"from":{"nodeId":"copy","portId":"output"},"to":{"nodeId":"poster","portId":"prompt"}},
  {"from":{"nodeId":"show","portId":"output"},"to":{"nodeId":"clip","portId":"image"}},
  {"from":{"nodeId":"poster","portId":"images"},"to":{"nodeId":"show","portId":"images"}}],
 "run":["poster","clip"]}
\`\`\``

export const photoId = '11111111-1111-4111-8111-111111111111'
export const otherId = '22222222-2222-4222-8222-222222222222'
export const noteId = '33333333-3333-4333-8333-333333333333'
export const groupId = '44444444-4444-4444-8444-444444444444'

/** “把背景换成海边” with a picture selected; the model forgot to wire it in. */
export const seaside = `{"reply":"好的，换成海边。","nodes":[{"id":"edit","kind":"ai-image-openai","prompt":"背景换成海边，保持人物不变"}],"run":["edit"]}`

/** “裁出左半边做成水彩，再和原图对比”. */
export const watercolour = `{"reply":"裁出左半边后重绘。",
 "crops":[{"id":"left","sourceNodeId":"${photoId}","rect":{"x":0,"y":0,"width":0.5,"height":1}}],
 "nodes":[{"id":"paint","kind":"ai-image-openai","title":"水彩","prompt":"水彩风格"}],
 "links":[{"from":{"nodeId":"left","portId":"output"},"to":{"nodeId":"paint","portId":"reference"}}],
 "run":["paint"],
 "comparisons":[{"sourceNodeId":"${photoId}","resultNodeId":"left"}]}`

/** “删掉旧图，把剩下的和一条新备注放进一组”. */
export const tidied = `{"reply":"已整理。","deleteNodes":["${otherId}"],
 "nodes":[{"id":"${photoId}","kind":"image-display","title":"主图","position":{"x":50,"y":60}}],
 "notes":[{"action":"upsert","id":"hint","text":"待定稿","x":0,"y":-80,"width":200},{"action":"delete","id":"${noteId}"}],
 "groups":[{"action":"delete","id":"${groupId}"},{"action":"upsert","id":"final","title":"定稿","memberIds":["${photoId}","hint"]}],
 "wireStyle":"rounded"}`
