import { isRefusal, labelMark } from '../api/assistant'
import { messageOf, RequestError } from '../api/request'
import type { Editor } from '../canvas/editor'
import { conversationOf } from '../model/assistant/conversation'
import { restoreRequests } from '../model/assistant/marked-edit'
import { indexOf } from '../model/flow/graph-index'
import type { Size } from '../model/geometry/box'
import { updateNode } from '../model/graph/edit'
import { serviceModelId } from '../model/models/services'
import { newId } from '../model/new-id'
import {
  type ImageMark,
  markLabelLength,
  marksOf,
  maxMarks,
  withMarks,
} from '../model/nodes/image-marks'
import { reuseEqual } from '../model/reuse'
import { cutText } from '../model/text'
import type { Id, Point } from '../model/types'
import type { EditOptions } from '../store/session'

/** The picture on which places are marked for the assistant. It is what lies open over the canvas. */
export interface Marked {
  nodeId: Id
  assetId: Id
  /** The mark in hand. */
  current?: string
}

export function markedPicture({ state }: Pick<Editor, 'state'>): Marked | undefined {
  const { open } = state.getState()
  if (open?.what !== 'points' || open.kind !== 'marks') return undefined
  return { nodeId: open.id, assetId: open.assetId, current: open.current }
}

export function marksNow({ session }: Editor, { nodeId, assetId }: Marked): ImageMark[] {
  const node = indexOf(session.state.getState().graph).nodes.get(nodeId)
  return node ? marksOf(node, assetId) : []
}

/** In pixels; unknown until the picture has loaded. */
export const markedSize = ({ measures }: Editor, { assetId }: Marked): Size | undefined =>
  measures.state.getState().pictures.get(assetId)

/** Lets the user mark places on a picture, with the requests of the last time. */
export function startMarking(editor: Editor, nodeId: Id, assetId: Id, current?: string): void {
  if (!editor.isEditable()) return
  const marked = { nodeId, assetId }
  const isNew = markedPicture(editor)?.assetId !== assetId
  editor.open({
    what: 'points',
    id: nodeId,
    kind: 'marks',
    assetId,
    current,
    add: point => addMark(editor, marked, point),
    remove: markId => removeMark(editor, marked, markId),
    finish: () => editor.close(nodeId),
  })
  if (!isNew) return
  editor.select([nodeId])
  const messages = conversationOf(editor.session.state.getState().graph)
  changeMarks(editor, marked, marks => restoreRequests(marks, messages, nodeId), { record: false })
}

async function changeMarks(
  editor: Editor,
  { nodeId, assetId }: Marked,
  change: (marks: ImageMark[]) => ImageMark[],
  options?: EditOptions,
): Promise<void> {
  try {
    await editor.edit(graph => {
      const node = indexOf(graph).nodes.get(nodeId)
      const marks = node ? marksOf(node, assetId) : []
      const changed = reuseEqual(marks, change(marks))
      return changed === marks
        ? graph
        : updateNode(graph, nodeId, item => withMarks(item, assetId, changed))
    }, options)
  } catch (error) {
    editor.notify(messageOf(error, '标记尚未保存'))
  }
}

export function addMark(editor: Editor, marked: Marked, { x, y }: Point): void {
  const { nodeId, assetId } = marked
  if (marksNow(editor, marked).length >= maxMarks) {
    editor.notify(`一张图片最多添加 ${maxMarks} 个标注点`)
    return
  }
  const mark: ImageMark = { id: newId(), assetId, x, y, label: '' }
  changeMarks(editor, marked, marks => [...marks, mark])
  startMarking(editor, nodeId, assetId, mark.id)
  nameMark(editor, marked, mark)
}

export function changeMark(
  editor: Editor,
  marked: Marked,
  markId: string,
  fields: Partial<ImageMark>,
  options?: EditOptions,
): void {
  changeMarks(
    editor,
    marked,
    marks => marks.map(mark => (mark.id === markId ? { ...mark, ...fields } : mark)),
    options,
  )
}

export function renameMark(editor: Editor, marked: Marked, markId: string, name: string): void {
  editor.work.stop(markId)
  const label = cutText(name.trim(), markLabelLength)
  changeMark(editor, marked, markId, { label, autoLabel: undefined })
}

export function removeMark(editor: Editor, marked: Marked, markId: string): void {
  editor.work.stop(markId)
  changeMarks(editor, marked, marks => marks.filter(({ id }) => id !== markId))
}

const unnamed = '未识别到物体，直接填写修改要求即可'

function labelFailure(error: unknown): string {
  const { message, status } = error instanceof RequestError ? error : { message: '', status: 0 }
  if (status === 503 || (status === 400 && /模型|API|HTTP 40[13]/.test(message))) {
    return '请检查智能标记模型和 API 设置，也可直接填写修改要求'
  }
  if (/未识别到物体|AI 未返回文本/.test(message)) return unnamed
  if (message === '图片尺寸或标记位置超出范围' || isRefusal(error)) return message
  return '智能标记服务暂时不可用，可直接填写修改要求'
}

/** Lets a model name what lies at a mark, beside the typing. A name that the user has typed meanwhile stays. */
function nameMark(editor: Editor, marked: Marked, { id, assetId, x, y }: ImageMark): void {
  const { session, request, catalog, work } = editor
  const { canvasId } = session.state.getState()
  if (!canvasId) return
  work.start(id, async ({ signal }) => {
    try {
      const modelId = serviceModelId(catalog.state.getState(), 'mark')
      const found = await labelMark(request, canvasId, { assetId, x, y, modelId }, signal)
      if (signal.aborted) return
      if (!found) return editor.notify(unnamed)
      const isUnnamed = marksNow(editor, marked).some(mark => mark.id === id && !mark.label)
      const label = cutText(found, markLabelLength)
      if (isUnnamed) changeMark(editor, marked, id, { label, autoLabel: true }, { record: false })
    } catch (error) {
      if (!signal.aborted) editor.notify(labelFailure(error))
    }
  })
}
