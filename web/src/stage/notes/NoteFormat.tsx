import { useEffect, useState } from 'react'
import { useEditor } from '../../canvas/editor'
import { keepNoteTypography } from '../../host/note-typography'
import { type NoteTypography, updateNote } from '../../model/graph/notes'
import { CanvasLimits, clamp } from '../../model/limits'
import type { DataflowNote } from '../../model/types'
import { Button } from '../../ui/Button'
import { Select } from '../../ui/Select'
import { genericFamilies, localFonts, readLocalFamilies } from './fonts'

/** The families read since the page was opened. */
let localFamilies: string[] = []

/** Font and size of the note being written. */
export function NoteFormat({ note }: { note: DataflowNote }) {
  const editor = useEditor()
  const [message, setMessage] = useState('')
  const { fontFamily, fontSize = CanvasLimits.noteFontSize.default } = note

  const change = (changes: NoteTypography) => {
    editor.edit(graph => updateNote(graph, note.id, changes))
    keepNoteTypography({ fontFamily, fontSize, ...changes })
  }
  const read = localFonts()?.bind(window)
  const readFonts = async () => {
    if (!read) return
    setMessage('正在读取字体…')
    try {
      localFamilies = await readLocalFamilies(read)
      setMessage(`已读取 ${localFamilies.length} 种字体`)
    } catch (error) {
      setMessage((error as Error).message)
    }
  }

  const isGeneric = genericFamilies.some(({ value }) => value === (fontFamily ?? ''))
  const own = isGeneric || !fontFamily ? [] : [fontFamily]
  const families = [...new Set([...own, ...localFamilies])]
  return (
    <>
      <Select
        label="标注字体"
        look="plain"
        preferAbove
        options={[...genericFamilies, ...families.map(name => ({ value: name, label: name }))]}
        value={fontFamily ?? ''}
        onChange={family => change({ fontFamily: family || undefined })}
      />
      {read && <Button onClick={readFonts}>读取本机字体</Button>}
      <hr />
      <SizeField value={fontSize} onChange={size => change({ fontSize: size })} />
      {message && (
        <span className="note-format-status" role="status">
          {message}
        </span>
      )}
    </>
  )
}

function SizeField({ value, onChange }: { value: number; onChange: (size: number) => void }) {
  const [text, setText] = useState(String(value))
  useEffect(() => setText(String(value)), [value])
  const apply = () => {
    const { min, max } = CanvasLimits.noteFontSize
    const typed = text.trim() === '' ? Number.NaN : Number(text)
    const size = Number.isFinite(typed) ? clamp(Math.round(typed), min, max) : value
    setText(String(size))
    if (size !== value) onChange(size)
  }
  return (
    <input
      className="note-size num"
      inputMode="numeric"
      aria-label="标注字号"
      title="标注字号"
      value={text}
      onChange={event => setText(event.target.value)}
      onBlur={apply}
      onKeyDown={event => {
        event.stopPropagation()
        if (event.key === 'Enter') apply()
        if (event.key === 'Escape') setText(String(value))
      }}
    />
  )
}
