import { useSession } from '../../store/use-session'
import { classes } from '../../ui/classes'
import { TrimMarks } from '../../ui/TrimMarks'
import { useEditor, useScene } from '../editor'
import { translateTo } from '../gestures/displaced'
import './groups.css'

/** What belongs together lies on a sheet with trim marks. */
export function Groups() {
  const { session } = useEditor()
  const groups = useScene(scene => scene.groups)
  const selection = useSession(session, state => state.selection)
  return groups.map(({ group, frame, label }) => (
    <section
      key={group.id}
      className={classes('group', selection.has(group.id) && 'is-selected')}
      data-id={group.id}
      aria-label={label}
      style={{ translate: translateTo(frame), width: frame.width, height: frame.height }}
    >
      <TrimMarks />
      <span className="group-label">{label}</span>
    </section>
  ))
}
