import { clearPlace } from '../geometry/free-spot'
import type { Measures } from '../geometry/items'
import type { Dataflow, DataflowNote, Id, Point } from '../types'
import { hasRoomFor } from './edit'

/** Absent for the page's own font and size. */
export type NoteTypography = Pick<DataflowNote, 'fontFamily' | 'fontSize'>

/** A line of a new note, and room for the next ones. */
const noteRoom = { width: 228, height: 84 }

/** Adds an empty note around `centre`, or near it where something lies there. */
export function addNote(
  graph: Dataflow,
  id: Id,
  centre: Point,
  typography?: NoteTypography,
  measures?: Measures,
): Dataflow {
  if (!hasRoomFor(graph, { notes: 1 })) return graph
  const notes = graph.notes ?? []
  const { fontFamily, fontSize } = typography ?? notes.at(-1) ?? {}
  const note: DataflowNote = {
    id,
    ...clearPlace(graph, { x: centre.x - 114, y: centre.y - 10.5, ...noteRoom }, measures),
    width: noteRoom.width,
    text: '',
    ...(fontFamily && { fontFamily }),
    ...(fontSize && { fontSize }),
  }
  return { ...graph, notes: [...notes, note] }
}

export function updateNote(graph: Dataflow, id: Id, changes: Partial<DataflowNote>): Dataflow {
  const notes = graph.notes?.map(note => (note.id === id ? { ...note, ...changes } : note))
  return { ...graph, notes }
}
