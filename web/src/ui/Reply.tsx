import { Lexer, Marked, type Token, Tokenizer, type Tokens } from 'marked'
import { Fragment, memo } from 'react'
import './reply.css'
import { type ReplySpan, replySpans } from './reply-spans'

// Chinese texts begin their paragraphs with blanks, which would make code of them. Many draw a line right below their last
// words, which would make a heading of them, and name their sources at the end, where a reader looks for them. Tags are
// shown as they are, and what stands between them is read like all else.
const none = () => undefined
const markdown = new Marked({
  tokenizer: {
    code: none,
    lheading: none,
    def: none,
    html: none,
    blockquote: text => (isTooDeep(text) ? undefined : false),
    list,
    paragraph,
    table,
  },
})

/** Code in a list may have lines that begin at the edge. They would end the list, and make code of what follows. */
const withCodeInLists = (text: string) =>
  text.replace(
    /^((?: |[-*+] |\d+[.)] )*)```[^`\n]*\n[\s\S]*?^ *```+(?= *$)/gm,
    (code, marks: string) =>
      /\n\S/.test(code) ? code.replace(/\n *(?=`+$)|\n/g, `\n${' '.repeat(marks.length)}`) : code,
  )

/** A model that hangs repeats a mark a thousand times. No page can draw as many lists in each other. */
const isTooDeep = (text: string) => /^(?:[ \t]*(?:>|(?:[-*+]|\d+[.)])[ \t])){20}/.test(text)

/**
 * A line that begins beside the marks of a list ends it, as a question below the choices does. Markdown goes on with the last
 * entry, which is right only where the first one has such a line, too.
 */
function list(this: Tokenizer, text: string) {
  if (isTooDeep(text)) return undefined
  const end = text.search(/\n(?!\s|(?:[-*+]|\d+[.)])(?:\s|$))/)
  return end > text.indexOf('\n') && Tokenizer.prototype.list.call(this, text.slice(0, end))
}

/** A list may go on below a line of text. Markdown knows only lists that begin with 1 there. */
function paragraph(this: Tokenizer, text: string) {
  const [lines] = /^(?:.+\n)+?(?=\d+[.)] )/.exec(text) ?? []
  return lines !== undefined && Tokenizer.prototype.paragraph.call(this, lines)
}

/**
 * A line without a bar is none of the table's. What a row has behind its last column belongs to that one, like the second half
 * of `a|b`; Markdown drops it.
 */
function table(this: Tokenizer, text: string) {
  const end = text.search(/\n[^|\n]*(?:\n|$)/)
  const token = Tokenizer.prototype.table.call(this, end < 0 ? text : text.slice(0, end))
  const [, , ...lines] = token?.raw.trim().split('\n') ?? []
  for (const [at, line] of lines.entries()) {
    const row = token?.rows[at] ?? []
    const cells = line
      .trim()
      .replace(/^\||\|$/g, '')
      .split(/(?<!\\)\|/)
    const rest = cells.slice(row.length - 1)
    if (rest.length > 1) row[row.length - 1].text = rest.join('|').trim()
  }
  return token
}

const tags = { code: 'code', bold: 'b' } as const

function Span({ text, kind }: ReplySpan) {
  const Tag = kind ? tags[kind] : Fragment
  return <Tag>{kind === 'code' ? text : text.replace(/<br ?\/?>/g, '\n')}</Tag>
}

// The parts of a reply never change their places, so these may serve as keys.
const numbered = <T,>(items: readonly T[]) => items.map((item, key) => ({ item, key }))

function Line({ text }: { text: string }) {
  return numbered(replySpans(text)).map(({ item, key }) => <Span key={key} {...item} />)
}

function Table({ header, rows }: Tokens.Table) {
  const cells = (row: readonly Tokens.TableCell[], Cell: 'th' | 'td') =>
    numbered(row).map(({ item, key }) => (
      <Cell key={key}>
        <Line text={item.text} />
      </Cell>
    ))
  return (
    <table>
      <thead>
        <tr>{cells(header, 'th')}</tr>
      </thead>
      <tbody>
        {numbered(rows).map(({ item, key }) => (
          <tr key={key}>{cells(item, 'td')}</tr>
        ))}
      </tbody>
    </table>
  )
}

const numberOf = (entry?: Tokens.ListItem) => Number.parseInt(entry?.raw ?? '', 10)

/** Its entries keep their numbers. Where all have the same one, they are counted. */
function List({ ordered, items }: Tokens.List) {
  const Tag = ordered ? 'ol' : 'ul'
  return (
    <Tag>
      {numbered(items).map(({ item, key }) => {
        const isCounted = !ordered || numberOf(item) === numberOf(items[key - 1])
        return (
          <li key={key} value={isCounted ? undefined : numberOf(item)}>
            <Blocks tokens={item.tokens} />
          </li>
        )
      })}
    </Tag>
  )
}

function Block({ token }: { token: Token }) {
  switch (token.type) {
    case 'space':
      return null
    case 'hr':
      return <hr />
    case 'checkbox':
      return token.raw
    case 'text':
      return <Line text={token.text} />
    case 'code':
      return (
        <pre>
          <code>{token.text}</code>
        </pre>
      )
    case 'heading':
      return (
        <p>
          <b>
            <Line text={token.text} />
          </b>
        </p>
      )
    case 'blockquote':
      return (
        <blockquote>
          <Blocks tokens={token.tokens ?? []} />
        </blockquote>
      )
    case 'list':
      return <List {...(token as Tokens.List)} />
    case 'table':
      return <Table {...(token as Tokens.Table)} />
    default:
      return (
        <p>
          <Line text={(token as Tokens.Text).text} />
        </p>
      )
  }
}

const Blocks = ({ tokens }: { tokens: readonly Token[] }) =>
  numbered(tokens).map(({ item, key }) => <Block key={key} token={item} />)

/**
 * The answer of a chat model with its lists, tables, code and stressed words. The library reads its blocks only: `replySpans`
 * finds the words, and the library would look for them for seconds where marks are not in pairs.
 */
export const Reply = memo(function Reply({ children }: { children: string }) {
  const text = withCodeInLists(children.replace(/\r\n?/g, '\n'))
  return (
    <div className="reply">
      <Blocks tokens={new Lexer(markdown.defaults).blockTokens(text)} />
    </div>
  )
})
