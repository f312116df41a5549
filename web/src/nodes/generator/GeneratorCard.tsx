import { useStore } from 'zustand'
import { useEditor } from '../../canvas/editor'
import { nodeModel } from '../../model/models/choices'
import { mediaOfKind } from '../../model/models/series'
import { isImageKind } from '../../model/nodes/kinds'
import type { CardProps } from '../card'
import { PromptField } from '../PromptField'
import '../ticket.css'
import { SpeechModel } from '../voices/SpeechModel'
import { VoiceSettings } from '../voices/VoiceSettings'
import { ImageSettings } from './ImageSettings'
import { InputTray } from './InputTray'
import { MediaModel } from './MediaModel'
import { RunRow } from './RunRow'
import { Settings } from './Settings'
import { VideoSettings } from './VideoSettings'

/** The job ticket of a node that makes pictures, films or speech. */
export function GeneratorCard({ node, isEditable, isSelected }: CardProps) {
  const { catalog, preview } = useEditor()
  const { models, modelDefaults } = useStore(catalog.state)
  const media = mediaOfKind(node.kind)
  const { choices, model } = nodeModel(node, models, media && modelDefaults[media])
  const shared = { node, model, isEditable }
  return (
    <div className="ticket">
      {!preview &&
        (media ? <MediaModel {...shared} choices={choices} /> : <SpeechModel {...shared} />)}
      {media && <InputTray {...shared} />}
      <PromptField
        node={node}
        isEditable={isEditable}
        placeholder={media ? '描述希望生成的内容…' : '输入需要朗读的文字…'}
      />
      <Settings node={node} model={model}>
        {isImageKind(node.kind) && <ImageSettings {...shared} />}
        {media === 'video' && <VideoSettings {...shared} />}
        {!media && <VoiceSettings {...shared} />}
      </Settings>
      {!preview && <RunRow {...shared} isSelected={isSelected} />}
    </div>
  )
}
