import { type PortType, portsOf } from '../nodes/kinds'
import type { Dataflow, DataflowLink, DataflowNode, Id, PortRef } from '../types'
import { type GraphIndex, indexOf, linksDownstream, outputsFedBy } from './graph-index'

export type LinkFault =
  | 'missing-node'
  | 'self-link'
  | 'duplicate-link'
  | 'invalid-port'
  | 'wrong-direction'
  | 'type-mismatch'
  | 'input-already-connected'
  | 'cycle'

export type LinkCheck = { ok: true; replaces?: Id[] } | { ok: false; reason: LinkFault }

export interface LinkCheckOptions {
  /** Accept an input that is taken by one link, and name that link in `replaces`. */
  replaceExisting?: boolean
}

export const replaceLinkQuestion = '这个输入已有连接。替换后会断开原连线，确定继续吗？'

/** Only a single image fits where several are taken; nothing else converts. */
export function typesCompatible(output: PortType, input: PortType): boolean {
  return output === input || (output === 'Image' && input === 'Images')
}

export function portType(node: DataflowNode | undefined, portId: string): PortType | undefined {
  return node && portsOf(node).find(port => port.id === portId)?.type
}

function closesCycle(index: GraphIndex, from: PortRef, target: DataflowNode, inputId: string) {
  const starts = outputsFedBy(target, inputId)
  const isSource = (port: PortRef) => port.nodeId === from.nodeId && port.portId === from.portId
  for (const link of linksDownstream(index, starts)) {
    const node = index.nodes.get(link.to.nodeId)
    if (node?.id === from.nodeId && outputsFedBy(node, link.to.portId).some(isSource)) return true
  }
  return false
}

/** Whether a link may join the indexed ones; the first rule it breaks is the reason. */
export function checkLinkIn(
  index: GraphIndex,
  link: DataflowLink,
  options: LinkCheckOptions = {},
): LinkCheck {
  const fault = (reason: LinkFault): LinkCheck => ({ ok: false, reason })
  const source = index.nodes.get(link.from.nodeId)
  const target = index.nodes.get(link.to.nodeId)
  if (!source || !target) return fault('missing-node')
  if (source === target) return fault('self-link')
  if (index.linkIds.has(link.id)) return fault('duplicate-link')

  const output = portsOf(source).find(port => port.id === link.from.portId)
  const input = portsOf(target).find(port => port.id === link.to.portId)
  if (!output || !input) return fault('invalid-port')
  if (output.direction !== 'output' || input.direction !== 'input') return fault('wrong-direction')
  if (!typesCompatible(output.type, input.type)) return fault('type-mismatch')

  const present = input.multiple ? [] : index.linksInto(link.to)
  if (present.length > 0 && !(options.replaceExisting && present.length === 1)) {
    return fault('input-already-connected')
  }
  if (closesCycle(index, link.from, target, input.id)) return fault('cycle')
  return present.length > 0 ? { ok: true, replaces: present.map(({ id }) => id) } : { ok: true }
}

export function checkLink(
  graph: Dataflow,
  link: DataflowLink,
  options?: LinkCheckOptions,
): LinkCheck {
  return checkLinkIn(indexOf(graph), link, options)
}

export const linkFaults: Readonly<Record<LinkFault, string>> = {
  'missing-node': '节点不存在',
  'self-link': '不能连接自身',
  'duplicate-link': '连线重复',
  'invalid-port': '端口不存在',
  'wrong-direction': '端口方向不对',
  'type-mismatch': '端口类型不匹配',
  'input-already-connected': '输入已有连接',
  cycle: '不能形成循环',
}

/** What the user reads when a drawn link is refused. */
export function linkFaultMessage(graph: Dataflow, link: DataflowLink, reason: LinkFault): string {
  if (reason === 'cycle') return linkFaults.cycle
  if (reason !== 'type-mismatch') return '此端口无法连接'
  const { nodes } = indexOf(graph)
  const severalIntoOne =
    portType(nodes.get(link.from.nodeId), link.from.portId) === 'Images' &&
    portType(nodes.get(link.to.nodeId), link.to.portId) === 'Image'
  return severalIntoOne ? '请先选定一张图片，再连接到单图接口。' : linkFaults[reason]
}
