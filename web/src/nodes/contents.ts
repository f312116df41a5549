import {
  AudioLines,
  Clapperboard,
  Crop,
  Expand,
  File,
  Image,
  ImagePlay,
  MessageCircle,
  ScanText,
  SquareDashedMousePointer,
  Type,
  Video,
  Volume2,
} from 'lucide-react'
import type { ComponentType } from 'react'
import {
  type ImageKind,
  isImageKind,
  isKnownKind,
  isVideoKind,
  type RemovedKind,
  type VideoKind,
} from '../model/nodes/kinds'
import type { DataflowNode, NodeKind } from '../model/types'
import type { LucideIcon } from '../ui/Icon'
import { AudioCard } from './audio/AudioCard'
import type { CardProps } from './card'
import { ChatCard } from './chat/ChatCard'
import { FileCard } from './FileCard'
import { GeneratorCard } from './generator/GeneratorCard'
import { LocalEditCard, LocalEditStatus } from './local-edit/LocalEditCard'
import { MaskCard, MaskStatus } from './MaskCard'
import { ExpandCard } from './picture/ExpandCard'
import { ImageCard } from './picture/ImageCard'
import { PromptExtractCard } from './prompt/PromptExtractCard'
import { TextCard } from './TextCard'
import { UnknownCard } from './UnknownCard'
import { VideoCard } from './video/VideoCard'

interface KindLook {
  icon: LucideIcon
  /** What fills the card. */
  Content: ComponentType<CardProps>
  /** Says in the heading how it stands, in place of the status that all nodes have. */
  Status?: ComponentType<{ node: DataflowNode }>
}

type DrawnKind = Exclude<NodeKind, ImageKind | VideoKind | RemovedKind>

const looks: Readonly<Record<DrawnKind, KindLook>> = {
  'ai-chat': { icon: MessageCircle, Content: ChatCard },
  'ai-tts': { icon: AudioLines, Content: GeneratorCard },
  'image-prompt-extract': { icon: ScanText, Content: PromptExtractCard },
  'image-display': { icon: ImagePlay, Content: ImageCard },
  'text-display': { icon: Type, Content: TextCard },
  'video-display': { icon: Video, Content: VideoCard },
  'audio-display': { icon: Volume2, Content: AudioCard },
  'file-link': { icon: File, Content: FileCard },
  'mask-editor': { icon: SquareDashedMousePointer, Content: MaskCard, Status: MaskStatus },
  'image-expand': { icon: Expand, Content: ExpandCard },
  'image-local-edit': { icon: Crop, Content: LocalEditCard, Status: LocalEditStatus },
}
const imageMaker: KindLook = { icon: Image, Content: GeneratorCard }
const videoMaker: KindLook = { icon: Clapperboard, Content: GeneratorCard }
const unknown: KindLook = { icon: File, Content: UnknownCard }

/** How the cards of a kind look. Nodes that an older version removed are not drawn at all. */
export function lookOf(kind: NodeKind): KindLook {
  if (isImageKind(kind)) return imageMaker
  if (isVideoKind(kind)) return videoMaker
  return isKnownKind(kind) ? looks[kind as DrawnKind] : unknown
}
