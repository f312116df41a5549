import { ArrowUp, AtSign, ImagePlus, Maximize2, Square } from 'lucide-react'
import { useRef } from 'react'
import { useEditorState } from '../../canvas/editor'
import { maxReferenceImages } from '../../model/assistant/references'
import type { MediaKind } from '../../model/models/catalog'
import { useSession } from '../../store/use-session'
import { IconButton } from '../../ui/Button'
import { Select } from '../../ui/Select'
import { useIsFresh } from '../../ui/use-fresh'
import { canSend, send } from '../send'
import { type ChatMode, useAssistant, useAssistantState } from '../state'
import { stopTurn } from '../turn'
import { useMarked, useReferences } from '../use-references'
import { addPictures } from './add-pictures'
import { ModelPicker } from './ModelPicker'

const kinds = [
  { value: 'image', label: '图像生成' },
  { value: 'video', label: '视频生成' },
]

const modes: { value: ChatMode; label: string; description: string }[] = [
  { value: 'auto', label: '智能', description: '自动判断需求，生成前确认费用' },
  { value: 'discuss', label: '只讨论', description: '只回复文字，不操作画布' },
  { value: 'plan', label: '先看计划', description: '确认方案后再操作画布' },
  { value: 'run', label: '直接执行', description: '跳过生成确认，可能产生费用' },
]

/** How the next message is meant, what goes along, and the way out. */
export function Toolbar({ onMention }: { onMention: () => void }) {
  const assistant = useAssistant()
  const { state } = assistant
  const mode = useAssistantState(now => now.mode)
  const media = useAssistantState(now => now.media)
  const isOpen = useAssistantState(now => now.isOpen)
  const isBusy = useAssistantState(({ progress }) => progress !== '')
  const isFresh = useIsFresh(isBusy)
  const isReady = useCanSend()
  const isMarking = useMarked() !== undefined

  const chooseMode = (next: ChatMode) =>
    state.setState(({ chosenModels }) => ({
      mode: next,
      ...(next === 'discuss' && { chosenModels: { chat: chosenModels.chat } }),
    }))
  return (
    <div className="composer-tools" data-keys="stage">
      {mode !== 'discuss' && !isMarking && (
        <Select
          look="plain"
          label="生成类型"
          options={kinds}
          value={media}
          preferAbove
          onChange={value => state.setState({ media: value as MediaKind })}
        />
      )}
      <ModelPicker />
      <Select
        look="plain"
        label="对话模式"
        options={modes}
        value={mode}
        preferAbove
        minWidth={248}
        onChange={value => chooseMode(value as ChatMode)}
      />
      <span className="gap" />
      <IconButton icon={AtSign} label="引用画布或模型（@）" onClick={onMention} />
      <PictureButton />
      {!isOpen && <OpenButton />}
      {isBusy ? (
        <IconButton
          icon={Square}
          label="停止等待"
          held={isFresh}
          onClick={() => stopTurn(assistant)}
        />
      ) : (
        <IconButton
          icon={ArrowUp}
          className="composer-send"
          data-writes-on="nowhere"
          label="发送给画布 AI"
          title="发送（Enter）"
          disabled={!isReady}
          held={isFresh}
          onClick={() => send(assistant)}
        />
      )}
    </div>
  )
}

function useCanSend(): boolean {
  const assistant = useAssistant()
  const check = () => canSend(assistant)
  const answers = [
    useAssistantState(check),
    useEditorState(check),
    useSession(assistant.editor.session, check),
  ]
  return answers.every(Boolean)
}

function PictureButton() {
  const assistant = useAssistant()
  const input = useRef<HTMLInputElement>(null)
  const { images } = useReferences('')
  const isImporting = useEditorState(state => state.isImporting)
  return (
    <>
      <IconButton
        icon={ImagePlus}
        label="添加参考图"
        disabled={isImporting || images.length >= maxReferenceImages}
        onClick={() => input.current?.click()}
      />
      <input
        ref={input}
        type="file"
        accept="image/*"
        multiple
        hidden
        onChange={({ currentTarget }) => {
          addPictures(assistant, [...(currentTarget.files ?? [])])
          currentTarget.value = ''
        }}
      />
    </>
  )
}

/** Part of the window's width: a drag that goes further to the right opens the conversation. */
const openFrom = 0.65

function OpenButton() {
  const { state } = useAssistant()
  const start = useRef(0)
  const open = () => state.setState({ isOpen: true })
  return (
    <IconButton
      icon={Maximize2}
      label="展开长对话"
      onClick={open}
      onPointerDown={event => {
        start.current = event.clientX
        event.currentTarget.setPointerCapture(event.pointerId)
      }}
      onPointerMove={({ buttons, clientX }) => {
        const isPulled = buttons > 0 && clientX - start.current > 24
        if (isPulled && clientX > openFrom * window.innerWidth) open()
      }}
    />
  )
}
