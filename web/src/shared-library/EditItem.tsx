import { useState } from 'react'
import { libraryRequest } from '../api/library'
import type { SharedItem } from '../model/library/items'
import { parseTags, sharedTextLimits } from '../model/library/texts'
import { Button } from '../ui/Button'
import { Field } from '../ui/Field'
import { TextField } from '../ui/TextField'
import type { Actions } from '../ui/use-actions'
import { Foot } from './Foot'
import './library-form.css'
import { TagsField } from './TagsField'

interface Props {
  item: SharedItem
  request: typeof fetch
  actions: Actions
  onSaved: (item: SharedItem) => void
  onCancel: () => void
}

/** The name and the tags of an item that this installation has published. */
export function EditItem({ item, request, actions, onSaved, onCancel }: Props) {
  const [title, setTitle] = useState(item.title)
  const [tags, setTags] = useState(item.tags.join('，'))
  const [isBlank, setBlank] = useState(false)
  const isSaving = actions.busy.has('metadata')

  const save = () => {
    const name = title.trim()
    setBlank(!name)
    if (!name) return
    actions.run('metadata', async () => {
      const { updatedAt } = item
      const body = { title: name, tags: parseTags(tags), updatedAt }
      const path = `items/${item.id}/metadata`
      onSaved((await libraryRequest<{ item: SharedItem }>(request, path, body)).item)
    })
  }
  return (
    <form
      className="library-form"
      noValidate
      onSubmit={event => {
        event.preventDefault()
        save()
      }}
    >
      <div>
        <Field label="名称" error={isBlank ? '请填写名称' : ''}>
          {control => (
            <TextField
              {...control}
              required
              invalid={isBlank}
              maxLength={sharedTextLimits.title}
              value={title}
              onChange={event => {
                setTitle(event.target.value)
                setBlank(false)
              }}
            />
          )}
        </Field>
        <TagsField value={tags} onChange={setTags} />
      </div>
      <Foot actions={actions}>
        <Button disabled={isSaving} onClick={onCancel}>
          取消
        </Button>
        <Button type="submit" kind="seal" busy={isSaving}>
          {isSaving ? '保存中…' : '保存'}
        </Button>
      </Foot>
    </form>
  )
}
