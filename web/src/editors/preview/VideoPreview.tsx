import { Panel } from '../Panel'
import './video-preview.css'

/** A film as large as the window, with sound and all controls. */
export function VideoPreview({
  url,
  title,
  onClose,
}: {
  url: string
  title: string
  onClose: () => void
}) {
  return (
    <Panel title="视频预览" subject={title} className="video-preview" onClose={onClose}>
      {/* biome-ignore lint/a11y/useMediaCaption: the films are the user's own */}
      <video src={url} autoPlay controls />
    </Panel>
  )
}
