import { useEffect } from 'react'
import { removeEmptyNote } from '../../canvas/commands/create'
import { useEditor } from '../../canvas/editor'
import { keepNoteTypography } from '../../host/note-typography'
import { updateNote } from '../../model/graph/notes'
import { cutText } from '../../model/text'
import type { DataflowNote } from '../../model/types'
import { isComposing } from '../../ui/keys'
import { useDraft } from '../../ui/use-draft'

const maxLength = 4000

/** What belongs to the writing of a note: its text, the format tools, and the lists that they open. */
const parts = '.note-text, .selection-bar, .floating'

/** Only at first: who has chosen a font goes on where the letters were. */
const beginAtEnd = (field: HTMLTextAreaElement | null) =>
  field?.setSelectionRange(field.value.length, field.value.length)

/** The field in which a note is written. It ends when the user turns to something else. */
export function NoteText({ note }: { note: DataflowNote }) {
  const editor = useEditor()
  const { text, setText, leave, discard } = useDraft(note.text ?? '', (written, typing) => {
    editor.edit(graph => updateNote(graph, note.id, { text: written }), { typing })
    const { fontFamily, fontSize } = note
    if (written.trim()) keepNoteTypography({ fontFamily, fontSize })
  })

  useEffect(() => {
    const turned = (event: Event) => {
      const isPart = event.target instanceof Element && event.target.closest(parts)
      if (!isPart) editor.close(note.id)
    }
    const events = ['pointerdown', 'focusin']
    for (const name of events) window.addEventListener(name, turned, true)
    return () => {
      for (const name of events) window.removeEventListener(name, turned, true)
    }
  }, [editor, note.id])

  return (
    // The text below the field gives it its height.
    <div className="note-text is-edited">
      <p aria-hidden="true">{`${text || '输入标注…'}\u200b`}</p>
      <textarea
        ref={beginAtEnd}
        // biome-ignore lint/a11y/noAutofocus: it takes the place of the text that was double-clicked
        autoFocus
        aria-label="标注"
        placeholder="输入标注…"
        value={text}
        onChange={event => setText(cutText(event.target.value, maxLength))}
        onBlur={leave}
        onKeyDown={event => {
          event.stopPropagation()
          if (isComposing(event)) return
          const isDone = event.key === 'Enter' && (event.ctrlKey || event.metaKey)
          if (event.key === 'Escape') {
            discard()
            removeEmptyNote(editor, note.id)
          }
          if (event.key === 'Escape' || isDone) editor.close(note.id)
        }}
      />
    </div>
  )
}
