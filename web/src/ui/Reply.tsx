import { Fragment } from 'react'
import './reply.css'
import { type ReplyBlock, type ReplySpan, replyBlocks, replySpans } from './reply'

const tags = { code: 'code', bold: 'b' } as const

function Span({ text, kind }: ReplySpan) {
  const Tag = kind ? tags[kind] : Fragment
  return <Tag>{text}</Tag>
}

// The parts of a reply never change their places, so these may serve as keys.
const numbered = <T,>(items: readonly T[]) => items.map((item, key) => ({ item, key }))

function Line({ text }: { text: string }) {
  return numbered(replySpans(text)).map(({ item, key }) => <Span key={key} {...item} />)
}

function Block({ block }: { block: ReplyBlock }) {
  switch (block.kind) {
    case 'code':
      return (
        <pre>
          <code>{block.text}</code>
        </pre>
      )
    case 'heading':
      return (
        <p>
          <b>
            <Line text={block.text} />
          </b>
        </p>
      )
    case 'paragraph':
      return (
        <p>
          <Line text={block.text} />
        </p>
      )
    default: {
      const List = block.kind === 'numbers' ? 'ol' : 'ul'
      return (
        <List start={block.kind === 'numbers' ? block.start : undefined}>
          {numbered(block.items).map(({ item, key }) => (
            <li key={key}>
              <Line text={item} />
            </li>
          ))}
        </List>
      )
    }
  }
}

/** The answer of a chat model with its lists, code and stressed words. */
export function Reply({ children }: { children: string }) {
  return (
    <div className="reply">
      {numbered(replyBlocks(children)).map(({ item, key }) => (
        <Block key={key} block={item} />
      ))}
    </div>
  )
}
