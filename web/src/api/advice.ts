const noAccess = '账户没有这个模型的权限，或余额不足。'

/** What to do when a provider refuses with one of these; the tutorial canvas says it in the same words. */
const advice: Readonly<Record<string, string>> = {
  401: 'API Key 有误或已失效，请重新复制。',
  402: noAccess,
  403: noAccess,
  404: '接口地址或模型 ID 有误。',
  429: '请求过于频繁，请稍后再试；额度用完时请先充值。',
}

/** The text of a failure, with what to do about it. Says it once, however often a text comes by. */
export function withAdvice(text: string): string {
  const told = advice[/AI 接口 HTTP (\d{3})/.exec(text)?.[1] ?? '']
  if (!told || text.includes(told)) return text
  const stop = /[。！？]$/.test(text) ? '' : /[.!?]$/.test(text) ? ' ' : '。'
  return text + stop + told
}
