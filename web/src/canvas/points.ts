import type { Id, Point } from '../model/types'

export interface PicturePoint extends Point {
  id: string
  label?: string
}

/** The user is setting points on one picture: marks for the assistant, or what a cut-out keeps. */
export interface PointSetting {
  kind: 'marks' | 'cutout'
  nodeId: Id
  assetId: Id
  /** In pixels of the picture. */
  points: readonly PicturePoint[]
  current?: string
  add(point: Point): void
  remove(id: string): void
  finish(): void
}
