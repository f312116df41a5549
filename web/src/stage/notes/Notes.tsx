import { memo, useLayoutEffect, useRef } from 'react'
import { pick } from '../../canvas/commands/selection'
import { useEditable, useEditor, useEditorState, useScene } from '../../canvas/editor'
import { scaleStyle } from '../../canvas/viewport'
import { CanvasLimits } from '../../model/limits'
import type { DataflowNote } from '../../model/types'
import { classes } from '../../ui/classes'
import { fontStack } from './fonts'
import { NoteText } from './NoteText'
import './notes.css'

export function Notes() {
  const notes = useScene(scene => scene.graph.notes)
  const selection = useEditorState(state => state.selection)
  const edited = useEditorState(({ open }) => (open?.what === 'note' ? open.id : undefined))
  const isEditable = useEditable()
  return (
    <div>
      {notes?.map(note => (
        <Note
          key={note.id}
          note={note}
          isEditable={isEditable}
          isSelected={selection.has(note.id)}
          isAlone={selection.size === 1 && selection.has(note.id)}
          isEdited={isEditable && edited === note.id}
        />
      ))}
    </div>
  )
}

interface Props {
  note: DataflowNote
  isEditable: boolean
  isSelected: boolean
  isAlone: boolean
  isEdited: boolean
}

/** Words written on the table itself. */
const Note = memo(function Note({ note, isEditable, isSelected, isAlone, isEdited }: Props) {
  const editor = useEditor()
  const { measures, viewport, open } = editor
  const element = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    if (element.current) return measures.watch(note.id, element.current)
  }, [measures, note.id])

  const isMarked = isSelected || isEdited
  return (
    <div
      ref={element}
      className={classes('note', isMarked && 'is-selected is-scaled')}
      role="note"
      tabIndex={isEdited ? -1 : 0}
      onKeyDown={event => {
        if (event.key !== 'Enter' || event.target !== event.currentTarget) return
        event.preventDefault()
        if (isAlone && isEditable && !event.shiftKey) open({ what: 'note', id: note.id })
        else pick(editor, note.id, event.shiftKey)
      }}
      data-id={note.id}
      data-frame=""
      style={{
        left: note.x,
        top: note.y,
        width: note.width,
        fontFamily: fontStack(note.fontFamily),
        fontSize: note.fontSize ?? CanvasLimits.noteFontSize.default,
        ...scaleStyle(viewport, isMarked),
      }}
      title={isEditable && !isEdited ? '双击编辑标注' : undefined}
      onDoubleClick={event => {
        event.stopPropagation()
        if (isEditable) open({ what: 'note', id: note.id })
      }}
    >
      {isEdited ? (
        <NoteText note={note} />
      ) : (
        <p className="note-text">
          {note.text || (
            <span role="img" aria-label="空白标注">
              …
            </span>
          )}
        </p>
      )}
    </div>
  )
})
