import type { ComparedPicture } from '../model/assistant/crops'
import type { LeftEdit } from '../model/edits/drafts'
import type { WorkflowScope } from '../model/library/items'
import type { DataflowNode, Id, Point, View } from '../model/types'

/** To the right (1) or to the left (-1). */
export type Direction = 1 | -1

export interface PicturePoint extends Point {
  id: string
  label?: string
}

/** Each is about one card, note or group: its `id`. */
interface About {
  id: Id
}

/** What is drawn by the card, note or group that it is about. */
interface OpenInPlace {
  /** A note is being written. */
  note: About
  /** A group gets another name. */
  name: About
  /** The pictures of a card lie side by side. */
  stack: About & { direction: Direction }
  /** A picture is laid over the one it is compared with. */
  compare: About & { assetId: Id }
}

/** What `editors/Opened.tsx` draws, over the canvas or over the whole window. All of it is about a card. */
export interface OpenEditors {
  /** Points are set on a picture: marks for the assistant, or what a cut-out keeps. They lie on the card itself. */
  points: About & {
    kind: 'marks' | 'cutout'
    assetId: Id
    /** Of a cut-out, in pixels of the picture. Marks are stored with the card. */
    points?: readonly PicturePoint[]
    current?: string
    add(point: Point): void
    remove(pointId: string): void
    finish(): void
  }
  crop: About & { assetId: Id }
  /** Selections on the picture that a mask node works on. */
  mask: About & { sourceId: Id }
  /** The region of a picture that a local-edit node gives on. */
  region: About & { sourceId: Id }
  /**
   * Edits of one picture: of marked or selected places, into layers, off its ground. Its result is shown first or goes
   * to a card of its own at once.
   */
  workbench: About & { assetId: Id } & LeftEdit
  /** The frame that a picture is enlarged to. A node that was made for it goes again when nothing is done there. */
  expand: About & { viewBefore?: View }
  /** The pictures of a card, over the whole window. */
  pictures: About
  /** Two pictures of any cards, one laid over the other. */
  compared: About & { source: ComparedPicture; result: ComparedPicture }
  film: About
  /** Takes a stretch of a film, from what its card shows. */
  clip: About & { time: number; duration: number }
  /** `copyId` is for the copy that may be saved; another try after a failure makes no second one. */
  sound: About & { copyId: Id }
  /** Makes a voice for a speech node. */
  voice: About & { modelId?: Id }
}

/** What the page around the canvas draws. It is about no card. */
interface OpenOnPage {
  /** The shared library, to publish the selected group or the whole canvas when it says so. */
  library: { id?: undefined; publishes?: WorkflowScope }
}

type Openings = OpenInPlace & OpenEditors & OpenOnPage

/** The one thing that lies open over the canvas. */
export type Open<What extends keyof Openings = keyof Openings> = {
  [Key in What]: { what: Key } & Openings[Key]
}[What]

export type PointSetting = Open<'points'>

export type EditorProps<What extends keyof OpenEditors> = OpenEditors[What] & {
  /** The card that it is about, as it is now. */
  node: DataflowNode
}
