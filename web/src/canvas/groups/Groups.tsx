import { useSession } from '../../store/use-session'
import { classes } from '../../ui/classes'
import { TrimMarks } from '../../ui/TrimMarks'
import { useEditor, useScene } from '../editor'
import './groups.css'

/** What belongs together lies on a sheet with trim marks. */
export function Groups() {
  const { session } = useEditor()
  const groups = useScene(scene => scene.groups)
  const selection = useSession(session, state => state.selection)
  return (
    <div className="groups is-scaled">
      {groups.map(({ group, frame, label }) => (
        <section
          key={group.id}
          className={classes('group', selection.has(group.id) && 'is-selected')}
          data-id={group.id}
          aria-label={label}
          style={{ left: frame.x, top: frame.y, width: frame.width, height: frame.height }}
        >
          <TrimMarks />
          <span className="group-label">{label}</span>
        </section>
      ))}
    </div>
  )
}
