import { useEffect, useRef, useState } from 'react'
import { extractPrompt, promptLanguages, promptTypes } from '../../api/assistant'
import { messageOf } from '../../api/request'
import { changeNode } from '../../canvas/commands/cards'
import { useEditor } from '../../canvas/editor'
import { inputAssets } from '../../model/flow/values'
import { serviceModelId } from '../../model/models/services'
import { dataText } from '../../model/nodes/node-data'
import { cutText } from '../../model/text'
import { useGraph } from '../../store/use-session'
import { Button } from '../../ui/Button'
import { ErrorLine } from '../../ui/Field'
import { TextArea } from '../../ui/TextField'
import { ChatModel } from '../ChatModel'
import type { CardProps } from '../card'
import { promptLength } from '../PromptField'
import { Choice } from '../Row'
import { useDraft } from '../use-draft'
import { useNodeEdit } from '../use-node-edit'

const optionsOf = (labels: Readonly<Record<string, string>>) =>
  Object.entries(labels).map(([value, label]) => ({ value, label }))

/** Has a picture described in words that would make it again. */
export function PromptExtractCard({ node, isEditable, isSelected }: CardProps) {
  const editor = useEditor()
  const { session, request, catalog, assetUrl } = editor
  const edit = useNodeEdit(node)
  const assetId = useGraph(session, graph => inputAssets(graph, node.id, 'image')[0])
  const [isBusy, setBusy] = useState(false)
  const { text, setText, leave } = useDraft(node.prompt ?? '', (prompt, isFirst) =>
    changeNode(
      editor,
      node.id,
      item => ({ ...item, prompt, status: 'ready', error: undefined }),
      undefined,
      { record: isFirst },
    ),
  )

  // Another picture makes a late answer worthless.
  const run = useRef<AbortController>(undefined)
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs whenever the picture changes
  useEffect(() => () => run.current?.abort(), [assetId])

  const style = {
    type: dataText(node, 'promptType') || 'general',
    language: dataText(node, 'promptLanguage') || 'zh',
  }

  const extract = async () => {
    const canvasId = await session.ensureCanvas()
    if (!canvasId || isBusy) return
    const controller = new AbortController()
    run.current = controller
    const { signal } = controller
    setBusy(true)
    session.setRun(node.id, { phase: 'generating' })
    try {
      const modelId = node.modelId || serviceModelId(catalog.state.getState(), 'chat')
      const found = await extractPrompt(request, canvasId, { assetId, modelId, style }, signal)
      const prompt = cutText(found, promptLength)
      if (!signal.aborted) edit({}, { prompt, status: 'ready', error: undefined })
    } catch (failure) {
      const error = cutText(messageOf(failure, '提示词提取失败，请重试'), 1000)
      if (!signal.aborted) edit({}, { status: 'error', error })
    }
    session.setRun(node.id, null)
    setBusy(false)
  }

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
          alt="要描述的图像"
          draggable={false}
        />
      )}
      <div className="ticket-prompt">
        <TextArea
          aria-label="提取的 AI 提示词"
          placeholder="连接图像后提取提示词"
          value={text}
          readOnly={!isEditable}
          onChange={event => setText(cutText(event.target.value, promptLength))}
          onBlur={leave}
        />
      </div>
      <ErrorLine>{node.error}</ErrorLine>
      <div className="ticket-run is-end">
        <Button
          kind={isSelected ? 'seal' : 'outline'}
          busy={isBusy}
          disabled={!isEditable || !assetId}
          onClick={extract}
        >
          {isBusy ? '提取中…' : '提取提示词'}
        </Button>
      </div>
    </div>
  )
}
