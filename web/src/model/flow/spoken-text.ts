import marks from '@nodes/spoken_marks.json'

const rules = marks.map(({ find, put }) => ({ pattern: new RegExp(find, 'gm'), put }))

/**
 * The words of a text without its marks of Markdown, which would be read aloud and paid for. The server, which sends
 * them, reads the same list.
 */
export function spokenText(markdown: string): string {
  return rules.reduce((text, { pattern, put }) => text.replace(pattern, put), markdown).trim()
}
