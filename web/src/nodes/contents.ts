import type { ComponentType } from 'react'
import type { NodeKind } from '../model/types'
import { AudioCard } from './audio/AudioCard'
import type { CardProps } from './card'
import { ChatCard } from './chat/ChatCard'
import { FileCard } from './FileCard'
import { GeneratorCard } from './generator/GeneratorCard'
import { MaskCard } from './MaskCard'
import { ImageCard } from './picture/ImageCard'
import { PromptExtractCard } from './prompt/PromptExtractCard'
import { TextCard } from './TextCard'
import { VideoCard } from './video/VideoCard'

/** What fills a card, by kind. Every other kind makes something and shows its ticket. */
const contents: Partial<Record<NodeKind, ComponentType<CardProps>>> = {
  'ai-chat': ChatCard,
  'image-prompt-extract': PromptExtractCard,
  'image-display': ImageCard,
  'image-expand': ImageCard,
  'text-display': TextCard,
  'video-display': VideoCard,
  'audio-display': AudioCard,
  'file-link': FileCard,
  'mask-editor': MaskCard,
}

export function contentOf(kind: NodeKind): ComponentType<CardProps> {
  return contents[kind] ?? GeneratorCard
}
