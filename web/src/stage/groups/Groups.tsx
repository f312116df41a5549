import { useState } from 'react'
import { useEditable, useEditor, useEditorState, useOpen, useScene } from '../../canvas/editor'
import type { SceneGroup } from '../../canvas/scene'
import { renameGroup } from '../../model/graph/groups'
import { CanvasLimits } from '../../model/limits'
import { cutText } from '../../model/text'
import { classes } from '../../ui/classes'
import { isComposing } from '../../ui/keys'
import { TrimMarks } from '../../ui/TrimMarks'
import './groups.css'

/** What belongs together lies on a sheet with trim marks. */
export function Groups() {
  const groups = useScene(scene => scene.groups)
  const selection = useEditorState(state => state.selection)
  return (
    <div className="is-scaled">
      {groups.map(item => (
        <Group key={item.group.id} item={item} isSelected={selection.has(item.group.id)} />
      ))}
    </div>
  )
}

function Group({ item, isSelected }: { item: SceneGroup; isSelected: boolean }) {
  const { group, frame, label } = item
  const { open } = useEditor()
  const isEditable = useEditable()
  const isRenamed = useOpen('name', group.id) !== undefined
  return (
    <section
      className={classes('group', isSelected && 'is-selected')}
      data-id={group.id}
      aria-label={label}
      style={{ left: frame.x, top: frame.y, width: frame.width, height: frame.height }}
    >
      <TrimMarks />
      {isRenamed && isEditable ? (
        <GroupName item={item} />
      ) : (
        <span
          className="group-label"
          title={isEditable ? `${label} · 双击或按 F2 重命名` : undefined}
          onDoubleClick={event => {
            event.stopPropagation()
            if (isEditable) open({ what: 'name', id: group.id })
          }}
        >
          {label}
        </span>
      )}
    </section>
  )
}

/** The field in place of a label. */
function GroupName({ item: { group, label } }: { item: SceneGroup }) {
  const editor = useEditor()
  const [text, setText] = useState(label)
  const leave = (name: string) => {
    editor.close(group.id)
    editor.edit(graph => renameGroup(graph, group.id, name))
  }
  return (
    <input
      className="group-label"
      // biome-ignore lint/a11y/noAutofocus: it takes the place of the label that was double-clicked
      autoFocus
      aria-label="分组名称"
      value={text}
      onFocus={event => event.target.select()}
      onChange={event => setText(cutText(event.target.value, CanvasLimits.titleLength))}
      onBlur={() => leave(text)}
      onKeyDown={event => {
        event.stopPropagation()
        if (isComposing(event)) return
        if (event.key === 'Enter') leave(text)
        if (event.key === 'Escape') leave('')
      }}
    />
  )
}
