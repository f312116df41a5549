import { useState } from 'react'
import { type Publication, publish, publishMedia } from '../api/library'
import type { Editor } from '../canvas/editor'
import type { SharedItem, WorkflowScope } from '../model/library/items'
import type { CanvasTemplate } from '../model/library/template'
import { checkedPrompt, parseTags, promptTitle, sharedTextLimits } from '../model/library/texts'
import { characterCount } from '../model/text'
import type { Background } from '../model/types'
import { CanvasPreview } from '../stage/CanvasPreview'
import { Button } from '../ui/Button'
import { Field } from '../ui/Field'
import { Film } from '../ui/Film'
import { type Option, Select } from '../ui/Select'
import { TextArea, TextField } from '../ui/TextField'
import type { Actions } from '../ui/use-actions'
import './cover.css'
import { Foot } from './Foot'
import './library-form.css'
import './publish.css'
import { firstTitle, type Scope, type Subjects, subjectsOf } from './subjects'
import { TagsField } from './TagsField'

interface Props {
  request: typeof fetch
  actions: Actions
  /** The canvas that it was opened over. */
  editor?: Editor
  /** What the dialog was opened to publish. */
  scope?: WorkflowScope
  onPublished: (item: SharedItem) => void
}

/** Above lies what goes out, below is written on it. */
export function Publish({ request, actions, editor, scope: given, onPublished }: Props) {
  const [subjects] = useState(() => subjectsOf(editor))
  const { media, group } = subjects
  const [scope, setScope] = useState<Scope>(given ?? (group ? 'group' : media ? 'media' : 'prompt'))
  const [title, setTitle] = useState(() => firstTitle(subjects, scope))
  const [prompt, setPrompt] = useState(subjects.node?.prompt ?? '')
  const [tags, setTags] = useState('')
  const graph = scope === 'group' || scope === 'canvas' ? subjects[scope] : undefined
  const isPublishing = actions.busy.has('publish')
  const isReady =
    scope === 'media'
      ? media !== undefined
      : scope === 'prompt'
        ? prompt.trim() !== ''
        : title.trim() !== '' && graph !== undefined

  const send = async (): Promise<SharedItem> => {
    const name = title.trim()
    if (scope === 'prompt') {
      const text = checkedPrompt(prompt)
      const words = { title: name || promptTitle(text), tags: parseTags(tags) }
      return publish(request, { kind: 'prompt', prompt: text, ...words })
    }
    const labels = parseTags(tags)
    const canvasId = await editor?.session.ensureCanvas()
    if (!canvasId) throw new Error('画布尚未保存')
    if (scope === 'media') {
      if (!media) throw new Error('请先在画布选中一项图片或视频')
      return publishMedia(request, canvasId, media.assetId, media.isVideo)
    }
    if (!graph) {
      throw new Error(scope === 'group' ? '请选择一个已有分组' : '画布还没有可分享的内容')
    }
    const publication: Publication = {
      kind: 'template',
      ...{ canvasId, title: name, tags: labels, graph },
      workflowScope: scope,
      background: subjects.background,
    }
    return publish(request, publication)
  }

  return (
    <form
      className="library-form"
      onSubmit={event => {
        event.preventDefault()
        actions.run('publish', async () => {
          const item = await send()
          onPublished(item)
          return `已发布「${item.title}」`
        })
      }}
    >
      <div className={`publish is-${scope}`}>
        {graph && editor && (
          <Extent
            key={scope}
            graph={graph}
            background={scope === 'canvas' ? subjects.background : 'plain'}
            editor={editor}
          />
        )}
        {scope === 'media' && media && editor && (
          <figure>
            <span className="shared-print">
              {media.isVideo ? (
                <Film src={editor.assetUrl(media.assetId)} controls />
              ) : (
                <img src={editor.assetUrl(media.assetId, { width: 1024 })} alt="" />
              )}
            </span>
            <figcaption>待发布素材</figcaption>
          </figure>
        )}
        {scope === 'prompt' && (
          <Field
            label="提示词"
            className="publish-prompt"
            hint={
              <span className="num">
                {characterCount(prompt)}/{sharedTextLimits.prompt}
              </span>
            }
          >
            {control => (
              <TextArea
                {...control}
                required
                data-initial-focus
                value={prompt}
                onChange={event => setPrompt(event.target.value)}
              />
            )}
          </Field>
        )}
        <div className="publish-fields">
          {!given && (
            <Field label="发布内容">
              {control => (
                <Select
                  {...control}
                  options={scopeOptions(subjects)}
                  value={scope}
                  minWidth={272}
                  onChange={value => {
                    setScope(value as Scope)
                    setTitle(firstTitle(subjects, value as Scope))
                  }}
                />
              )}
            </Field>
          )}
          {scope !== 'media' && (
            <>
              <Field label="名称">
                {control => (
                  <TextField
                    {...control}
                    required={scope !== 'prompt'}
                    placeholder={scope === 'prompt' ? '留空自动生成摘要' : undefined}
                    maxLength={sharedTextLimits.title}
                    value={title}
                    onChange={event => setTitle(event.target.value)}
                  />
                )}
              </Field>
              <TagsField value={tags} onChange={setTags} />
            </>
          )}
        </div>
      </div>
      <Foot actions={actions}>
        <Button type="submit" kind="seal" busy={isPublishing} disabled={!isReady}>
          {isPublishing ? '发布中…' : '确认发布'}
        </Button>
      </Foot>
    </form>
  )
}

const scopeOptions = ({ media, group }: Subjects): Option[] => [
  {
    value: 'media',
    label: media ? '素材' : '素材（先选中一张图片或一个视频）',
    disabled: !media,
  },
  { value: 'prompt', label: '提示词' },
  { value: 'group', label: group ? '节点组' : '节点组（先选中一个已有分组）', disabled: !group },
]

interface ExtentProps {
  graph: CanvasTemplate
  background: Background
  editor: Editor
}

/** A template as it lies on the canvas, and how much it is. */
function Extent({ graph, background, editor }: ExtentProps) {
  const { nodes, notes, links } = graph
  return (
    <>
      <div className="publish-stage">
        <CanvasPreview
          graph={graph}
          background={background}
          request={editor.request}
          assetUrl={editor.assetUrl}
          isStill
        />
      </div>
      <p className="num secondary">
        {nodes.length} 个节点 · {notes.length} 条标注 · {links.length} 条连线
      </p>
    </>
  )
}
