import type { NoteTypography } from '../model/graph/notes'
import { CanvasLimits } from '../model/limits'
import { characterCount } from '../model/text'

const storageKey = 'lumetra-canvas-note-typography'

/** The font and size in which the next note is written; read once. */
let known: Promise<NoteTypography | undefined> | undefined

function valid(value: unknown): NoteTypography | undefined {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return undefined
  const { fontFamily, fontSize } = value as Record<string, unknown>
  const { min, max } = CanvasLimits.noteFontSize
  const typography: NoteTypography = {}
  const isFamily =
    typeof fontFamily === 'string' &&
    fontFamily !== '' &&
    characterCount(fontFamily) <= CanvasLimits.fontFamilyLength &&
    !/\p{Cc}/u.test(fontFamily)
  if (isFamily) typography.fontFamily = fontFamily
  const isSize = Number.isInteger(fontSize) && Number(fontSize) >= min && Number(fontSize) <= max
  if (isSize) typography.fontSize = Number(fontSize)
  return typography
}

async function read(): Promise<NoteTypography | undefined> {
  try {
    const bridge = window.marvellumAppearance
    if (bridge) return valid(await bridge.getNoteTypography())
    return valid(JSON.parse(localStorage.getItem(storageKey) ?? 'null'))
  } catch {
    return undefined
  }
}

/** Undefined when none was ever kept. */
export function noteTypography(): Promise<NoteTypography | undefined> {
  known ??= read()
  return known
}

/** Keeps the typography for new notes, in the desktop window's settings or in the browser. */
export function keepNoteTypography(typography: NoteTypography): void {
  known = Promise.resolve(typography)
  const bridge = window.marvellumAppearance
  // It is a convenience; a disk that cannot keep it must not disturb the writing.
  if (bridge) bridge.setNoteTypography(typography).catch(() => undefined)
  else localStorage.setItem(storageKey, JSON.stringify(typography))
}
