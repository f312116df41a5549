export interface ReplySpan {
  text: string
  kind?: 'code' | 'bold'
}

const marked = /`([^`]+)`|\*\*(.+?)\*\*/gs

/**
 * The stressed words and the code in a line of Markdown. Its own rules would leave the stars of “**“晨雾”**的”, as no blank
 * stands beside them.
 */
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
