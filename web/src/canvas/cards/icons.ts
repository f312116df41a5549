import {
  AudioLines,
  Clapperboard,
  Crop,
  Expand,
  File,
  Image,
  ImagePlay,
  type LucideIcon,
  MessageCircle,
  ScanText,
  SquareDashedMousePointer,
  Type,
  Video,
  Volume2,
} from 'lucide-react'
import { isImageKind, isVideoKind } from '../../model/nodes/kinds'
import type { NodeKind } from '../../model/types'

const icons: Partial<Record<NodeKind, LucideIcon>> = {
  'ai-chat': MessageCircle,
  'ai-tts': AudioLines,
  'image-prompt-extract': ScanText,
  'image-display': ImagePlay,
  'text-display': Type,
  'video-display': Video,
  'audio-display': Volume2,
  'mask-editor': SquareDashedMousePointer,
  'image-expand': Expand,
  'image-local-edit': Crop,
}

export function kindIcon(kind: NodeKind): LucideIcon {
  if (isImageKind(kind)) return Image
  return isVideoKind(kind) ? Clapperboard : (icons[kind] ?? File)
}
