import { indexOf } from '../../model/flow/graph-index'
import { boundsOf } from '../../model/geometry/box'
import { findFreeSpot } from '../../model/geometry/free-spot'
import { fitBox, toGraph } from '../../model/geometry/view'
import { hasRoomFor } from '../../model/graph/edit'
import {
  acceptedMedia,
  type ImportedFile,
  type ImportTarget,
  importRefusal,
  nodeOfFile,
  takeFile,
} from '../../model/graph/imports'
import { clampPlace } from '../../model/limits'
import { nodeModel } from '../../model/models/choices'
import { newId } from '../../model/new-id'
import type { Box, DataflowNode, Id, Point } from '../../model/types'
import type { Editor } from '../editor'
import { revealNode } from '../view-commands'
import { uploadFile } from './upload'

interface Options {
  /** Where files were dropped, in graph units. */
  at?: Point
  target?: ImportTarget
}

/** The line below a picture, which keeps its distance too. */
const caption = 28

/** What stops an import, in words for the user. */
class ImportStop extends Error {}

/**
 * Uploads files one after the other and puts each on the canvas, or into `target`. Gives the ids of the nodes
 * that were made or changed; what goes wrong is said on the stage.
 */
export async function importFiles(
  editor: Editor,
  files: readonly File[] | Promise<File[]>,
  { at, target }: Options = {},
): Promise<Id[]> {
  const { state } = editor
  if (state.getState().isImporting) {
    editor.notify('正在导入素材，请稍后再试')
    return []
  }
  state.setState({ isImporting: true })
  editor.notify('')
  const done: DataflowNode[] = []
  const isEmptyCanvas = editor.items().length === 0
  try {
    const ready = await files
    checkTarget(
      editor,
      target,
      ready.map(({ type }) => type),
    )
    for (const file of ready) {
      const uploaded = await uploadFile(editor, file)
      checkTarget(editor, target, [uploaded.mimeType], true)
      if (target) editor.edit(graph => takeFile(graph, target, uploaded))
      else done.push(addFile(editor, uploaded, at, done))
    }
    if (!target) showImported(editor, done, isEmptyCanvas)
  } catch (error) {
    // Besides the server's answers, files that cannot be converted explain themselves.
    const isExplained = error instanceof Error && !(error instanceof TypeError)
    editor.notify((isExplained && error.message) || '导入失败')
  } finally {
    state.setState({ isImporting: false })
  }
  return target ? [target.nodeId] : done.map(({ id }) => id)
}

function checkTarget(
  editor: Editor,
  target: ImportTarget | undefined,
  mimeTypes: string[],
  isUploaded = false,
): void {
  if (!target) return
  const { graph } = editor.session.state.getState()
  const { models, modelDefaults } = editor.catalog.state.getState()
  const node = indexOf(graph).nodes.get(target.nodeId)
  const model = node && nodeModel(node, models, modelDefaults.image).model
  const refusal = importRefusal(graph, target, mimeTypes, { isUploaded, model })
  if (refusal) throw new ImportStop(refusal)
}

/** Where the next file goes: to the drop, else around the middle of the stage, and never onto another picture. */
function placeFor(
  { viewport, items }: Editor,
  { kind, width, height }: DataflowNode,
  at: Point | undefined,
  before: readonly DataflowNode[],
): Point {
  const middle = toGraph(
    { x: viewport.size.width / 2, y: viewport.size.height / 2 },
    viewport.target,
  )
  const wanted = at ?? { x: middle.x - width / 2, y: middle.y - height / 2 }
  const count = before.length
  if (kind !== 'image-display' || (at && count === 0)) {
    return clampPlace({ x: wanted.x + count * 28, y: wanted.y + count * 24 })
  }
  // The cards of this import may not have been measured yet.
  const own = new Set(before.map(({ id }) => id))
  const others: Box[] = items().filter(({ id }) => !own.has(id))
  const placed = before.map(node => ({ ...node, height: node.height + caption }))
  return findFreeSpot([...others, ...placed], { ...wanted, width, height: height + caption })
}

function addFile(
  editor: Editor,
  file: ImportedFile,
  at: Point | undefined,
  before: readonly DataflowNode[],
): DataflowNode {
  const node = nodeOfFile(file, newId(), { x: 0, y: 0 })
  const placed = { ...node, ...placeFor(editor, node, at, before) }
  const { graph } = editor.session.state.getState()
  if (!hasRoomFor(graph, { nodes: 1 })) throw new ImportStop('画布节点已达上限，请先清理再导入')
  editor.edit(now => ({ ...now, nodes: [...now.nodes, placed] }))
  return placed
}

/** Moves the view out as far as the new cards need. */
function showImported(
  { viewport }: Editor,
  nodes: readonly DataflowNode[],
  wasEmpty: boolean,
): void {
  const bounds = boundsOf(nodes)
  if (!bounds || (nodes.length === 1 && !wasEmpty)) return
  const { scale } = viewport.target
  const view = fitBox(bounds, viewport.size, scale)
  if (!view || view.scale >= scale) return
  if (nodes.length === 1) viewport.change(view)
  else viewport.move(view)
}

const extensions: Readonly<Record<string, string>> = {
  image: 'image/*',
  video: 'video/*',
  audio: 'audio/*',
}

/** Opens the system's file picker; gives nothing when it is closed without a choice. */
export function pickFiles(accept: string, multiple: boolean): Promise<File[]> {
  const input = document.createElement('input')
  Object.assign(input, { type: 'file', accept, multiple, hidden: true })
  document.body.append(input)
  return new Promise(resolve => {
    const finish = () => {
      resolve([...(input.files ?? [])])
      input.remove()
    }
    input.addEventListener('change', finish)
    input.addEventListener('cancel', finish)
    input.click()
  })
}

/** Lets the user pick files for the canvas, or for one of its nodes. */
export async function pickAndImport(editor: Editor, target?: ImportTarget): Promise<void> {
  const { graph } = editor.session.state.getState()
  const node = target && indexOf(graph).nodes.get(target.nodeId)
  const media = acceptedMedia(node, target?.isReference)
  const accept = media ? extensions[media] : 'image/*,video/*,audio/*,.txt,.md,.pdf'
  const files = await pickFiles(accept, !target || target.isReference === true)
  if (files.length === 0) return
  const ids = await importFiles(editor, files, { target })
  if (target || ids.length !== 1) return
  editor.select(ids)
  revealNode(editor, ids[0])
}
