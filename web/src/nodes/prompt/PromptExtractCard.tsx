import { promptLanguages, promptTypes } from '../../api/assistant'
import { changeNode } from '../../canvas/commands/cards'
import { extractNodePrompt, promptStyleOf } from '../../canvas/commands/extract-prompt'
import { useBusy, useEditor } from '../../canvas/editor'
import { inputAssets } from '../../model/flow/values'
import { useGraph } from '../../store/use-session'
import { Button } from '../../ui/Button'
import { ErrorLine } from '../../ui/Field'
import { TextArea } from '../../ui/TextField'
import { useDraft } from '../../ui/use-draft'
import { useIsFresh } from '../../ui/use-fresh'
import { ChatModel } from '../ChatModel'
import type { CardProps } from '../card'
import { keptText } from '../kept-text'
import { Choice } from '../Row'
import { ShareButton } from '../ShareButton'
import { useNodeEdit } from '../use-node-edit'

const optionsOf = (labels: Readonly<Record<string, string>>) =>
  Object.entries(labels).map(([value, label]) => ({ value, label }))

/** Has a picture described in words that would make it again. */
export function PromptExtractCard({ node, isEditable, isSelected }: CardProps) {
  const editor = useEditor()
  const { session, assetUrl } = editor
  const edit = useNodeEdit(node)
  const assetId = useGraph(session, graph => inputAssets(graph, node.id, 'image')[0])
  const isBusy = useBusy(node) === 'waiting'
  const { text, setText, leave } = useDraft(node.prompt ?? '', (prompt, typing) =>
    changeNode(
      editor,
      node.id,
      item => ({ ...item, prompt, status: 'ready', error: undefined }),
      undefined,
      { typing },
    ),
  )

  const isFresh = useIsFresh(isBusy)
  const style = promptStyleOf(node)
  return (
    <div className="ticket">
      <ChatModel node={node} isEditable={isEditable} />
      <Choice
        label="类型"
        name="提示词类型"
        options={optionsOf(promptTypes)}
        value={style.type}
        disabled={!isEditable}
        onChange={promptType => edit({ promptType })}
      />
      <Choice
        label="语言"
        name="提示词语言"
        options={optionsOf(promptLanguages)}
        value={style.language}
        disabled={!isEditable}
        onChange={promptLanguage => edit({ promptLanguage })}
      />
      {assetId && (
        <img
          className="ticket-picture"
          src={assetUrl(assetId, { width: 512 })}
          alt="要描述的图片"
          decoding="async"
          draggable={false}
        />
      )}
      <div className="ticket-prompt">
        {isEditable && <ShareButton prompt={text} />}
        <TextArea
          aria-label="提取的 AI 提示词"
          placeholder="连接图像后提取提示词"
          value={text}
          readOnly={!isEditable}
          onChange={event => setText(keptText(editor, event.target.value))}
          onBlur={leave}
        />
      </div>
      <ErrorLine>{node.error}</ErrorLine>
      <div className="ticket-run is-end" data-writes-on="nowhere">
        <Button
          kind={isSelected ? 'seal' : 'outline'}
          busy={isBusy}
          held={isFresh}
          disabled={!isEditable || !assetId}
          onClick={() => extractNodePrompt(editor, node.id)}
        >
          {isBusy ? '提取中…' : '提取提示词'}
        </Button>
      </div>
    </div>
  )
}
