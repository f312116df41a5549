import type { CSSProperties } from 'react'
import { useEditable, useEditor, useEditorState, useOpen, useScene } from '../../canvas/editor'
import type { SceneGroup } from '../../canvas/scene'
import { renameGroup } from '../../model/graph/groups'
import { CanvasLimits } from '../../model/limits'
import { classes } from '../../ui/classes'
import { FaultBoundary } from '../../ui/FaultBoundary'
import { TrimMarks } from '../../ui/TrimMarks'
import { useNameField } from '../../ui/use-name-field'
import './groups.css'

/** What belongs together lies on a sheet with trim marks. */
export function Groups() {
  const groups = useScene(scene => scene.groups)
  const selection = useEditorState(state => state.selection)
  return (
    <div className="is-scaled">
      {groups.map(item => (
        <FaultBoundary key={item.group.id} fallback={null}>
          <Group item={item} isSelected={selection.has(item.group.id)} />
        </FaultBoundary>
      ))}
    </div>
  )
}

function Group({ item, isSelected }: { item: SceneGroup; isSelected: boolean }) {
  const { group, frame, label, room } = item
  const { open } = useEditor()
  const isEditable = useEditable()
  const isRenamed = useOpen('name', group.id) !== undefined
  return (
    <section
      className={classes('group', isSelected && 'is-selected')}
      data-id={group.id}
      aria-label={label}
      style={
        {
          left: frame.x,
          top: frame.y,
          width: frame.width,
          height: frame.height,
          '--room': `${room}px`,
        } as CSSProperties
      }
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
  const { field } = useNameField({
    name: label,
    onRename(name) {
      editor.edit(graph => renameGroup(graph, group.id, name))
      return null
    },
    onClose: () => editor.close(group.id),
  })
  return (
    <input
      className="group-label"
      aria-label="分组名称"
      maxLength={CanvasLimits.titleLength}
      {...field}
    />
  )
}
