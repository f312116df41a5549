import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { uploadAsset } from '../../src/api/assets'
import { newId } from '../../src/model/new-id'
import { newNode } from '../../src/model/nodes/kinds'
import type { Dataflow, DataflowNode, Id, NodeKind } from '../../src/model/types'
import type { Program } from '../browser/program'

const rows: NodeKind[] = [
  'image-display',
  'text-display',
  'ai-image-nano-banana',
  'video-display',
  'image-display',
  'ai-video-minimax',
  'text-display',
  'audio-display',
  'image-display',
  'ai-image-nano-banana',
]

const ffmpeg = (source: string, ...output: string[]) =>
  execFileSync('ffmpeg', ['-y', '-v', 'error', '-f', 'lavfi', '-i', source, ...output])

export const picture = join(import.meta.dirname, '../pictures/mount1.jpg')

export async function upload(program: Program, canvasId: Id, path: string, type: string) {
  const file = new File([readFileSync(path)], basename(path), { type })
  return (await uploadAsset(program.request, canvasId, file)).assetId
}

function sampleFolder(program: Program): string {
  const folder = join(program.dataRoot, 'samples')
  mkdirSync(folder, { recursive: true })
  return folder
}

export function makeFilm(program: Program): string {
  const film = join(sampleFolder(program), 'film.mp4')
  ffmpeg('testsrc2=size=1920x1080:duration=8', '-pix_fmt', 'yuv420p', film)
  return film
}

/** Eighty cards, eight films and eight sounds among them. */
export async function fullCanvas(program: Program, canvasId: Id): Promise<Dataflow> {
  const [film, sound] = [makeFilm(program), join(sampleFolder(program), 'sound.wav')]
  ffmpeg('sine=duration=20', sound)

  const files: Partial<Record<NodeKind, [path: string, type: string]>> = {
    'image-display': [picture, 'image/jpeg'],
    'video-display': [film, 'video/mp4'],
    'audio-display': [sound, 'audio/wav'],
  }
  const nodes: DataflowNode[] = []
  for (let index = 0; index < 80; index += 1) {
    const [column, row] = [index % 10, Math.floor(index / 10)]
    const kind = rows[column]
    const node = newNode(kind, newId(), { x: column * 520, y: row * 480 })
    const [path, type = ''] = files[kind] ?? []
    if (!path) nodes.push({ ...node, prompt: '左侧来光，墙上落一片竹影。茶盏盛半盏茶汤。' })
    else {
      const assetId = await upload(program, canvasId, path, type)
      nodes.push({ ...node, assetId, assetIds: [assetId], status: 'ready' })
    }
  }
  return { nodes, links: [] }
}
