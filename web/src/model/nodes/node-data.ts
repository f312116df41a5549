import type { DataflowNode, Id } from '../types'

/**
 * What nodes keep in `data`, key by key. Money hangs on some of them, so nothing reads or writes a key that does not
 * stand here. Stored canvases may hold further keys, which every operation passes through.
 */
interface NodeValues {
  // What a card shows.
  /** A display node takes what arrives at its input; false once it has content of its own. */
  followInput: boolean
  /** Of the file on a media node. */
  mimeType: string
  /** Pixels of the one picture on a card. */
  sourceWidth: number
  sourceHeight: number

  // The request that a node has placed, and the card that waits for its results.
  /** Of an AI node: stored before the order goes out, cleared when nobody works for it any more. */
  requestId: Id
  /** Nobody can tell what became of that request; the user may let go of it. */
  outcomeUnknown: boolean
  /** What that order was made from, as JSON (`runs/order-frame.ts`). */
  requestFrame: string
  /** The finished generation that the results came from. */
  generationId: Id
  /** In milliseconds, on the AI node and on the card that waits. */
  generationStartedAt: number
  /** Of the waiting card: the request whose results it takes. */
  generationRequestId: Id
  generationElapsedMs: number
  /** Of the AI node: the card that waits. */
  generationResultNodeId: Id
  /** Of a sound: the request for its transcript and what is written down, as JSON. */
  transcriptOrder: string

  // Settings of a run.
  modelSeries: string
  resolution: string
  aspectRatio: string
  /** Pictures per run, 1 to 4. */
  quantity: number
  imageQuality: string
  /** `transparent`, else `auto`. */
  imageBackground: string
  /** `layers` takes a picture apart. */
  imageOperation: string
  layerMaxImages: number
  /** How a selection is told to the model: `auto`, `mask`, `markup` or `instruction`. */
  editMode: string
  /** Whether the chosen model takes masks. */
  maskCapable: boolean
  /** References wired in, those of the node, or both: `linked`, `local` or `append`. */
  imageMode: string
  /** The same for the text of a speech node; the server reads it. */
  promptMode: string
  /** `outpaint` enlarges the picture by the four margins, in pixels of the source. */
  operation: string
  left: number
  right: number
  top: number
  bottom: number
  /** `frames` or `references`. */
  videoInputMode: string
  videoQuality: string
  promptType: string
  promptLanguage: string
  voiceId: string
  voiceName: string
  /** `system` or `custom`. */
  voiceType: string
  speed: number

  // Enlarging a picture.
  /** The layout of the frame: margins in pixels of the source, the picture's place, and the ratio. */
  expandLeft: number
  expandRight: number
  expandTop: number
  expandBottom: number
  expandX: number
  expandY: number
  expandPreset: string
  expandFeatherPercent: number
  /** A running order of an older version, as JSON; it becomes an `imageEditJob`. */
  expandTask: string
  /** The picture that the result was made of. */
  expandedFromAssetId: Id

  // Results of edit jobs.
  /** The order behind a result, as JSON; it is asked for, never placed again. */
  imageEditJob: string
  /** `annotate`, `erase`, `layers`, `remove-bg` or `expand`. */
  editModeName: string
  editSourceId: Id
  editOriginalId: Id
  editedFromAssetId: Id
  /** The group of the layers that a picture was taken apart into. */
  layerGroupId: Id

  // Edits prepared on a picture; texts are JSON.
  markDraft: string
  eraseDraft: string
  localImageMarks: string
  localImageSelection: string
  /** The running order. */
  localImageTask: string
  localImageTaskMaskAssetId: Id
  /** A paid result that is not adopted yet. */
  localImagePreview: string
  localImagePreviewAssetId: Id
  localImagePreviewMaskAssetId: Id
  /** The card that shows the result until it is adopted, and what that card was made from. */
  localImageResultNodeId: Id
  localImagePendingAdoption: boolean
  localImageSourceNodeId: Id
  localImageSourceAssetId: Id

  // A region of a picture that is worked on; `local-edit.ts` reads and writes it.
  localEditSourceAssetId: Id
  localEditSourceWidth: number
  localEditSourceHeight: number
  localEditCropX: number
  localEditCropY: number
  localEditCropWidth: number
  localEditCropHeight: number
  localEditFeatherPercent: number
  localEditVariantIndex: number
  /** The regions that edited pictures were made from, as JSON. */
  localEditResults: string
  /** What the present composite was made from. */
  localEditStitchedSourceAssetId: Id
  localEditStitchedEditedAssetId: Id
  localEditStitchedRectKey: string
  localEditStitchedFeatherPercent: number

  // Nodes made of the older item board.
  legacyKind: string
  legacyWidth: number
  legacyHeight: number
  modelLabel: string
  referenceImageCount: number
}

export type NodeDataKey = keyof NodeValues

/** A key is cleared with null. */
export type NodeData = { [Key in NodeDataKey]?: NodeValues[Key] | null }

type KeysOf<Value> = {
  [Key in NodeDataKey]: NodeValues[Key] extends Value ? Key : never
}[NodeDataKey]

/** Empty when the key is missing or holds something else. */
export function dataText(node: DataflowNode, key: KeysOf<string>): string {
  const value: unknown = node.data?.[key]
  return typeof value === 'string' ? value : ''
}

export function dataNumber(node: DataflowNode, key: KeysOf<number>): number | undefined {
  const value: unknown = node.data?.[key]
  return typeof value === 'number' ? value : undefined
}

/** The node with these values in its `data`. */
export function withData(
  node: DataflowNode,
  values: NodeData,
  fields: Partial<DataflowNode> = {},
): DataflowNode {
  return { ...node, ...fields, data: { ...node.data, ...values } }
}
