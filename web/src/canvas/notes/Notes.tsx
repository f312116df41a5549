import { memo, useLayoutEffect, useRef } from 'react'
import type { DataflowNote } from '../../model/types'
import { useSession } from '../../store/use-session'
import { classes } from '../../ui/classes'
import { useEditor, useScene } from '../editor'
import { scaleStyle } from '../viewport'
import './notes.css'

export function Notes() {
  const { session } = useEditor()
  const notes = useScene(scene => scene.graph.notes)
  const selection = useSession(session, state => state.selection)
  return notes?.map(note => <Note key={note.id} note={note} isSelected={selection.has(note.id)} />)
}

/** Words written on the table itself. */
const Note = memo(function Note({ note, isSelected }: { note: DataflowNote; isSelected: boolean }) {
  const { measures, viewport } = useEditor()
  const element = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    if (element.current) return measures.watch(note.id, element.current)
  }, [measures, note.id])
  return (
    <div
      ref={element}
      className={classes('note', isSelected && 'is-selected is-scaled')}
      data-id={note.id}
      data-frame=""
      style={{
        left: note.x,
        top: note.y,
        width: note.width,
        ...scaleStyle(viewport, isSelected),
      }}
    >
      <p className="note-text">{note.text || '…'}</p>
    </div>
  )
})
