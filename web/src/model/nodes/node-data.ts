import type { DataflowNode, NodeDataValue } from '../types'

/** Empty when the key is missing or holds something else. */
export function dataText(node: DataflowNode, key: string): string {
  const value = node.data?.[key]
  return typeof value === 'string' ? value : ''
}

export function dataNumber(node: DataflowNode, key: string): number | undefined {
  const value = node.data?.[key]
  return typeof value === 'number' ? value : undefined
}

/** The node with these values in its `data`; a key is cleared with null. */
export function withData(
  node: DataflowNode,
  values: Record<string, NodeDataValue>,
  fields: Partial<DataflowNode> = {},
): DataflowNode {
  return { ...node, ...fields, data: { ...node.data, ...values } }
}
