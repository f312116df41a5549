import type { Background } from '../types'

/** What of a graph a template holds. */
export type WorkflowScope = 'group' | 'canvas'

/** Something that was published to the shared library, as this installation sees it. */
export interface SharedItem {
  id: string
  title: string
  author: string
  kind: 'image' | 'video' | 'prompt' | 'template'
  /** Of templates; older ones have none and hold a whole canvas. */
  workflowScope?: WorkflowScope
  tags: string[]
  prompt?: string
  /** The name of a shared file. */
  cover?: string
  nodeCount?: number
  background?: Background
  updatedAt: string
  canEdit?: boolean
  canDelete?: boolean
  /** Published before items told who did it. */
  legacy?: boolean
}

export const maxSelected = 100

const kindLabels: Readonly<Record<SharedItem['kind'], string>> = {
  image: '图片',
  video: '视频',
  prompt: '提示词',
  template: '画布模板',
}

export function kindLabel({ kind, workflowScope }: SharedItem): string {
  return workflowScope === 'group' ? '节点组' : kindLabels[kind]
}

export const isWholeCanvas = ({ kind, workflowScope }: SharedItem) =>
  kind === 'template' && workflowScope !== 'group'

/** Why this installation may not delete an item; empty when it may. */
export function deleteBlockReason({ canDelete, legacy }: SharedItem): string {
  if (canDelete) return ''
  return legacy ? '旧资源，无法核实发布人' : '非本机发布'
}
