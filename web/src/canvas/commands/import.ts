import { messageOf } from '../../api/request'
import { indexOf } from '../../model/flow/graph-index'
import { unique } from '../../model/flow/values'
import { boundsOf, overlap, type Size } from '../../model/geometry/box'
import { findFreeSpot } from '../../model/geometry/free-spot'
import { layInRows } from '../../model/geometry/rows'
import { boxOnScreen, fitBox, panTo } from '../../model/geometry/view'
import {
  acceptedMedia,
  type ImportedFile,
  type ImportTarget,
  importRefusal,
  nodeOfFile,
  takeFile,
} from '../../model/graph/imports'
import { CanvasLimits, clampPlace } from '../../model/limits'
import { nodeModel } from '../../model/models/choices'
import { newId } from '../../model/new-id'
import type { Box, DataflowNode, Id, Point } from '../../model/types'
import type { Editor } from '../editor'
import { revealNode } from '../view-commands'
import { middleOf } from './create'
import { uploadFile } from './upload'

interface Options {
  /** Where files were dropped, in graph units. */
  at?: Point
  target?: ImportTarget
  /** They are shown beside the canvas as well, so the view stays. */
  isSeen?: boolean
}

/** The line below a picture, which keeps its distance too. */
const caption = 28
const gap = { width: 40, height: 40 }

/** What stops an import, in words for the user. */
class ImportStop extends Error {}

/** Imports that come while another one lasts wait for it. */
interface Queue {
  last: Promise<Id[]>
  /** Why files of any of them did not arrive. */
  refused: string[]
}

const queues = new WeakMap<Editor, Queue>()

/**
 * Uploads files one after the other and puts each on the canvas as soon as it is there, or into `target`. Gives the ids of
 * the nodes that were made or changed. The stage says which files were refused, and why; the others arrive.
 */
export async function importFiles(
  editor: Editor,
  files: readonly File[] | Promise<File[]>,
  options?: Options,
): Promise<Id[]> {
  const before = queues.get(editor)
  const refused = before?.refused ?? []
  editor.notify(before ? '前面的素材导入后，接着导入这些' : '')
  editor.state.setState({ isImporting: true })
  const ready = Promise.resolve(files)
  ready.catch(() => {}) // told in its turn
  const last = editor.session.countUnsaved(
    Promise.resolve(before?.last).then(() => importNext(editor, ready, refused, options)),
  )
  const queue = { last, refused }
  queues.set(editor, queue)
  const ids = await last
  if (queues.get(editor) === queue) {
    queues.delete(editor)
    editor.state.setState({ isImporting: false })
  }
  return ids
}

async function importNext(
  editor: Editor,
  files: Promise<readonly File[]>,
  refused: string[],
  { at, target, isSeen = at !== undefined }: Options = {},
): Promise<Id[]> {
  const nodes: DataflowNode[] = []
  try {
    const ready = await files
    checkTarget(
      editor,
      target,
      ready.map(({ type }) => type),
    )
    const put = placeInRows(editor, ready.length, isSeen, at)
    for (const [index, file] of ready.entries()) {
      if (index > 0) editor.notify(`正在导入素材 ${index + 1}/${ready.length}…`)
      const uploaded = await uploadFile(editor, file).catch(error => {
        refused.push(`“${file.name}”未导入：${messageOf(error, '导入失败')}`)
      })
      if (!uploaded) continue
      if (uploaded.isTextCut) {
        refused.push(`“${file.name}”过长，只读取了前 ${CanvasLimits.textLength} 字`)
      }
      checkTarget(editor, target, [uploaded.mimeType], true)
      if (target) editor.edit(graph => takeFile(graph, target, uploaded), { keepsRedo: true })
      else nodes.push(put(uploaded))
    }
  } catch (error) {
    refused.push(messageOf(error, '导入失败'))
  }
  editor.notify(unique(refused).join('；'))
  return target ? [target.nodeId] : nodes.map(({ id }) => id)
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

/**
 * Puts files on the canvas one by one, all in one step: in rows from the drop on, else around the middle of the stage, and
 * never onto other cards.
 */
function placeInRows(
  editor: Editor,
  count: number,
  isSeen: boolean,
  at?: Point,
): (file: ImportedFile) => DataflowNode {
  const step = Symbol('import')
  const wasEmpty = editor.items().length === 0
  const nodes: DataflowNode[] = []
  /** Where all of them are expected to lie. */
  let room: Box | undefined
  let shown = editor.viewport.target

  /** Room for all, as if they were like the first one. Upright and wide pictures need the same then. */
  function findRoom({ width, height }: Size): Box {
    const side = Math.max(width, height)
    const one = count === 1 ? { width, height } : { width: side, height: side }
    const { whole } = layInRows(Array(count).fill(one), gap)
    const middle = middleOf(editor)
    const wanted = at ?? { x: middle.x - whole.width / 2, y: middle.y - whole.height / 2 }
    // A single file goes exactly where it was let go.
    const start = at && count === 1 ? at : findFreeSpot(editor.items(), { ...wanted, ...whole })
    return { ...start, ...whole }
  }

  return file => {
    const { graph } = editor.session.state.getState()
    if (graph.nodes.length >= CanvasLimits.nodes) {
      throw new ImportStop('画布节点已达上限，请先清理再导入')
    }
    const node = nodeOfFile(file, newId(), { x: 0, y: 0 })
    const sizes = [...nodes, node].map(({ width, height }) => ({ width, height: height + caption }))
    room ??= findRoom(sizes[0])
    const { x, y } = layInRows(sizes, gap, count).places[nodes.length]
    const placed = { ...node, ...clampPlace({ x: room.x + x, y: room.y + y }) }
    const options = { typing: step, keepsRedo: true }
    editor.edit(now => ({ ...now, nodes: [...now.nodes, placed] }), options)
    nodes.push(placed)
    // Who looks at something else by now is left there.
    if (editor.viewport.target === shown) {
      const boxes = count === 1 ? nodes : [room, ...nodes]
      showImported(editor, boxes, { wasEmpty, isSeen })
      shown = editor.viewport.target
    }
    return placed
  }
}

/** Moves the view out as far as the new cards need, to where they found room, and from below what the assistant covers. */
function showImported(
  { viewport, state }: Editor,
  boxes: readonly Box[],
  { wasEmpty, isSeen }: { wasEmpty: boolean; isSeen: boolean },
): void {
  const bounds = boundsOf(boxes)
  if (!bounds) return
  const { layer, target, size } = viewport
  const { panel } = state.getState()
  const near = panTo(bounds, target, size, panel)
  // Whoever writes on a card goes on there.
  const stays = isSeen || layer?.querySelector(':read-write:focus')
  const isAside = !stays && (near.x !== target.x || near.y !== target.y)
  const isHidden = isAside || (panel !== undefined && overlap(boxOnScreen(bounds, target), panel))
  if (boxes.length === 1 && !wasEmpty) {
    if (isHidden) viewport.move(near)
    return
  }
  const view = fitBox(bounds, size, target.scale, panel)
  if (!view || (view.scale >= target.scale && !isHidden)) return
  if (boxes.length === 1) viewport.change(view)
  else viewport.move(view)
}

/** By type and by ending: engines differ in what they go by. */
const everything = 'image/*,video/*,audio/*,text/plain,text/markdown,application/pdf,.txt,.md,.pdf'

const extensions: Readonly<Record<string, string>> = {
  image: 'image/*',
  video: 'video/*',
  audio: 'audio/*,video/webm,video/mp4', // recorders name sounds like films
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
  const accept = media ? extensions[media] : everything
  const files = await pickFiles(accept, !target || target.isReference === true)
  if (files.length === 0) return
  const ids = await importFiles(editor, files, { target })
  if (target || ids.length !== 1) return
  editor.select(ids)
  revealNode(editor, ids[0])
}
