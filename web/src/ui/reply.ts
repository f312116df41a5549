/** The few marks of Markdown that answers of a chat model use. */
export type ReplyBlock =
  | { kind: 'paragraph' | 'heading' | 'code'; text: string }
  | { kind: 'bullets'; items: string[] }
  | { kind: 'numbers'; start: number; items: string[] }

export interface ReplySpan {
  text: string
  kind?: 'code' | 'bold'
}

const fence = /^```/
const bullet = /^[-*+] (.*)/
const number = /^(\d+)[.)] (.*)/
const heading = /^#{1,6} (.*)/

export function replyBlocks(reply: string): ReplyBlock[] {
  const blocks: ReplyBlock[] = []
  let code: string[] | undefined
  /** Whether the line before belongs to the same paragraph or list. */
  let isOpen = false
  for (const line of reply.replace(/\r\n?/g, '\n').split('\n')) {
    const last = isOpen ? blocks.at(-1) : undefined
    if (fence.test(line)) {
      if (code) blocks.push({ kind: 'code', text: code.join('\n') })
      code = code ? undefined : []
      isOpen = false
      continue
    }
    if (code) {
      code.push(line)
      continue
    }
    isOpen = line.trim() !== ''
    if (!isOpen) continue

    const [, point] = bullet.exec(line) ?? []
    const [, start, step] = number.exec(line) ?? []
    const [, title] = heading.exec(line) ?? []
    if (point !== undefined) {
      if (last?.kind === 'bullets') last.items.push(point)
      else blocks.push({ kind: 'bullets', items: [point] })
    } else if (step !== undefined) {
      if (last?.kind === 'numbers') last.items.push(step)
      else blocks.push({ kind: 'numbers', start: Number(start), items: [step] })
    } else if (title !== undefined) {
      blocks.push({ kind: 'heading', text: title })
    } else if (last?.kind === 'paragraph') {
      last.text += `\n${line}`
    } else {
      blocks.push({ kind: 'paragraph', text: line })
    }
  }
  // A reply that was cut off may leave its code open.
  if (code) blocks.push({ kind: 'code', text: code.join('\n') })
  return blocks
}

const marked = /`([^`]+)`|\*\*(.+?)\*\*/gs

export function replySpans(text: string): ReplySpan[] {
  const spans: ReplySpan[] = []
  let end = 0
  for (const match of text.matchAll(marked)) {
    if (match.index > end) spans.push({ text: text.slice(end, match.index) })
    const [whole, code, bold] = match
    spans.push(code ? { text: code, kind: 'code' } : { text: bold, kind: 'bold' })
    end = match.index + whole.length
  }
  if (end < text.length) spans.push({ text: text.slice(end) })
  return spans
}
