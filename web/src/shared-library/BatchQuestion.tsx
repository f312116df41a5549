import { useState } from 'react'
import type { BatchAction } from '../model/library/batch'
import { kindLabel } from '../model/library/items'
import { parseTags } from '../model/library/texts'
import { Button } from '../ui/Button'
import { Modal } from '../ui/Modal'
import type { Actions } from '../ui/use-actions'
import './batch-question.css'
import { Cover } from './Cover'
import { Foot } from './Foot'
import { TagsField } from './TagsField'
import type { Managing, Question } from './use-managing'

const titles: Readonly<Record<BatchAction, string>> = {
  addTags: '添加标签',
  removeTags: '移除标签',
  delete: '从共享库删除',
  restore: '恢复到共享库',
}

const verbs: Partial<typeof titles> = { delete: '确认删除', restore: '确认恢复' }

const explanation = ({ action, items }: Question) =>
  action === 'delete'
    ? `将 ${items.length} 项资源移入「最近删除」。其他人将无法从库中使用，原画布和已导入的副本保留。`
    : `恢复后，所有共享成员都能重新使用这 ${items.length} 项资源。`

interface Props {
  question: Question
  managing: Managing
  actions: Actions
  /** It was carried out, at least in part. */
  onDone: () => void
}

/** Asks before several items change, and for the tags. */
export function BatchQuestion({ question, managing, actions, onDone }: Props) {
  const { action, items } = question
  const [text, setText] = useState('')
  const isAboutTags = action === 'addTags' || action === 'removeTags'
  const isBusy = actions.busy.size > 0
  const close = () => {
    if (!isBusy) managing.ask()
  }
  const submit = async () => {
    let tags: string[] = []
    if (isAboutTags) {
      try {
        tags = parseTags(text)
      } catch (error) {
        return actions.fail((error as Error).message)
      }
      if (tags.length === 0) return actions.fail('请输入标签')
    }
    if (await managing.carryOut(tags)) onDone()
  }
  return (
    <Modal label={titles[action]} className="batch-question" firm onClose={close}>
      <header>
        <h2 className="panel-title">{titles[action]}</h2>
      </header>
      <form
        onSubmit={event => {
          event.preventDefault()
          submit()
        }}
      >
        {isAboutTags ? (
          <TagsField required value={text} onChange={setText} />
        ) : (
          <>
            <p>{explanation(question)}</p>
            <ul>
              {items.map(item => (
                <li key={item.id}>
                  <Cover item={item} />
                  <span>
                    <b className="clip">{item.title}</b>
                    <small className="clip num">
                      {kindLabel(item)} · {item.author}
                    </small>
                  </span>
                </li>
              ))}
            </ul>
            {items.some(({ legacy }) => legacy) && (
              <p className="muted">旧版资源按发布昵称和文件所有者核验，请确认资源归属。</p>
            )}
          </>
        )}
        <Foot actions={actions}>
          <Button disabled={isBusy} onClick={close}>
            取消
          </Button>
          <Button type="submit" kind="seal" busy={isBusy}>
            {isBusy ? '处理中…' : (verbs[action] ?? titles[action])}
          </Button>
        </Foot>
      </form>
    </Modal>
  )
}
