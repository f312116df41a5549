import { Lexer, Marked, type Token, Tokenizer, type Tokens } from 'marked'
import { Fragment, memo } from 'react'
import './reply.css'
import { type ReplySpan, replySpans } from './reply-spans'

// Chinese texts begin their paragraphs with blanks, which would make code of them. Many draw a line right below their last
// words, which would make a heading of them, and name their sources at the end, where a reader looks for them.
const none = () => undefined
const markdown = new Marked({ tokenizer: { code: none, lheading: none, def: none, list } })

/**
 * A line that begins beside the marks of a list ends it, as a question below the choices does. Markdown goes on with the last
 * entry, which is right only where the first one has such a line, too.
 */
function list(this: Tokenizer, text: string) {
  const end = text.search(/\n(?!\s|(?:[-*+]|\d+[.)])(?:\s|$))/)
  return end > text.indexOf('\n') && Tokenizer.prototype.list.call(this, text.slice(0, end))
}

const tags = { code: 'code', bold: 'b' } as const

function Span({ text, kind }: ReplySpan) {
  const Tag = kind ? tags[kind] : Fragment
  return <Tag>{text}</Tag>
}

// The parts of a reply never change their places, so these may serve as keys.
const numbered = <T,>(items: readonly T[]) => items.map((item, key) => ({ item, key }))

function Line({ text }: { text: string }) {
  const lines = text.replace(/<br ?\/?>/g, '\n')
  return numbered(replySpans(lines)).map(({ item, key }) => <Span key={key} {...item} />)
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

function List({ ordered, start, items }: Tokens.List) {
  const Tag = ordered ? 'ol' : 'ul'
  return (
    <Tag start={start || undefined}>
      {numbered(items).map(({ item, key }) => (
        <li key={key}>
          <Blocks tokens={item.tokens} />
        </li>
      ))}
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
          <Line text={token.type === 'html' ? token.raw : (token as Tokens.Text).text} />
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
  const text = children.replace(/\r\n?/g, '\n')
  return (
    <div className="reply">
      <Blocks tokens={new Lexer(markdown.defaults).blockTokens(text)} />
    </div>
  )
})
