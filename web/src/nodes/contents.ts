import type { ComponentType } from 'react'
import type { NodeKind } from '../model/types'
import { AudioCard } from './AudioCard'
import type { CardProps } from './card'
import { FileCard } from './FileCard'
import { ImageCard } from './ImageCard'
import { MaskCard } from './MaskCard'
import { PromptCard } from './PromptCard'
import { TextCard } from './TextCard'
import { VideoCard } from './VideoCard'

/** What fills a card, by kind. Every other kind is an AI node and shows its prompt. */
const contents: Partial<Record<NodeKind, ComponentType<CardProps>>> = {
  'image-display': ImageCard,
  'image-expand': ImageCard,
  'text-display': TextCard,
  'video-display': VideoCard,
  'audio-display': AudioCard,
  'file-link': FileCard,
  'mask-editor': MaskCard,
}

export function contentOf(kind: NodeKind): ComponentType<CardProps> {
  return contents[kind] ?? PromptCard
}
