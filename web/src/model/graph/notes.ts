import { clampPlace } from '../limits'
import type { Dataflow, DataflowNote, Id, Point } from '../types'
import { hasRoomFor } from './edit'

/** Absent for the page's own font and size. */
export type NoteTypography = Pick<DataflowNote, 'fontFamily' | 'fontSize'>

/** Adds an empty note around `centre`, a little beside the one before. */
export function addNote(
  graph: Dataflow,
  id: Id,
  centre: Point,
  typography?: NoteTypography,
): Dataflow {
  if (!hasRoomFor(graph, { notes: 1 })) return graph
  const notes = graph.notes ?? []
  const step = (notes.length % 5) * 18
  const { fontFamily, fontSize } = typography ?? notes.at(-1) ?? {}
  const note: DataflowNote = {
    id,
    ...clampPlace({ x: centre.x - 114 + step, y: centre.y - 10.5 + step }),
    width: 228,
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
