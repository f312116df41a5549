import { Check, ChevronDown } from 'lucide-react'
import { useEffect, useId, useRef, useState } from 'react'
import { chooseChatModel } from '../../model/assistant/conversation'
import type { MediaKind, ModelCatalogView } from '../../model/models/catalog'
import { serviceModelId } from '../../model/models/services'
import type { Id } from '../../model/types'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/Button'
import { classes } from '../../ui/classes'
import { Floating } from '../../ui/Floating'
import { Icon } from '../../ui/Icon'
import { isComposing, moveByKey } from '../../ui/keys'
import { Select } from '../../ui/Select'
import { useDialog } from '../../ui/use-dialog'
import { chosenEdit, editModels, mediaModels } from '../models'
import { useAssistant, useAssistantState } from '../state'
import { useCatalog } from '../use-catalog'
import { useMarked } from '../use-references'
import { DefaultModels } from './DefaultModels'

interface Choice {
  /** Empty for the one that the program chooses. */
  id: Id
  label: string
}

const segments: Readonly<Record<MediaKind, string>> = { image: '本次生图', video: '视频生成' }

const labelOf = ({ id, label }: { id: Id; label?: string }) => label ?? id

const defaultChat = (catalog: ModelCatalogView): string => {
  const id = serviceModelId(catalog, 'chat')
  return (
    catalog.assistantModels.chat?.models.find(model => model.id === id)?.label ?? id ?? '未配置'
  )
}

/** Which model answers, and which one makes pictures or films for the next message. */
export function ModelPicker() {
  const button = useRef<HTMLButtonElement>(null)
  const panel = useRef<HTMLDivElement>(null)
  const id = useId()
  const [isOpen, setOpen] = useState(false)
  const [isChat, setChat] = useState(false)
  const defaults = useDialog<null>()
  const isDiscussion = useAssistantState(({ mode }) => mode === 'discuss')
  const media = useMediaChoice()
  const chat = useChatChoice()
  const shown = isChat || isDiscussion ? chat : media
  const { label } = isDiscussion ? chat : media

  const close = () => setOpen(false)
  return (
    <>
      <button
        ref={button}
        type="button"
        className="select is-plain"
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        aria-controls={isOpen ? id : undefined}
        aria-label={`选择模型 · ${label}`}
        onClick={() => setOpen(!isOpen)}
      >
        <span className="clip">{label}</span>
        <Icon of={ChevronDown} />
      </button>
      <Floating
        ref={panel}
        id={id}
        role="dialog"
        aria-label="选择模型"
        className="model-picker"
        open={isOpen}
        anchor={button}
        onClose={close}
        minWidth={280}
        maxHeight={480}
        preferAbove
      >
        {!isDiscussion && (
          <div className="model-segments">
            {[media, chat].map(choice => (
              <button
                key={choice.name}
                type="button"
                aria-pressed={choice === shown}
                onClick={() => setChat(choice === chat)}
              >
                {choice.name}
              </button>
            ))}
          </div>
        )}
        <ChoiceList
          key={shown.name}
          choices={shown.choices}
          value={shown.value}
          label={shown.name}
          onChoose={choice => {
            shown.choose(choice)
            button.current?.focus()
            close()
          }}
        />
        {shown === media && media.resolutions && (
          <div className="model-resolution">
            <span className="muted">分辨率</span>
            <Select
              look="plain"
              label="改图分辨率"
              options={media.resolutions.map(value => ({ value, label: value }))}
              value={media.resolution}
              onChange={media.chooseResolution}
            />
          </div>
        )}
        <Button
          onClick={() => {
            // The dialog gives the keys back to it.
            button.current?.focus()
            close()
            defaults.show(null)
          }}
        >
          设置默认模型
        </Button>
      </Floating>
      <DefaultModels key={defaults.key} open={defaults.open} onClose={defaults.close} />
    </>
  )
}

function useMediaChoice() {
  const { state } = useAssistant()
  const catalog = useCatalog()
  const kind = useAssistantState(({ media }) => media)
  const chosen = useAssistantState(({ chosenModels }) => chosenModels[kind])
  const editModel = useAssistantState(now => now.editModel)
  const isMarking = useMarked() !== undefined
  if (isMarking) {
    const { model, resolution } = chosenEdit(catalog, editModel)
    return {
      name: '局部改图',
      label: model ? labelOf(model) : '没有改图模型',
      value: model?.id ?? '',
      choices: editModels(catalog.models).map(item => ({ id: item.id, label: labelOf(item) })),
      choose: (modelId: Id) => state.setState({ editModel: { ...editModel, modelId } }),
      resolution,
      resolutions: model?.resolutions?.length ? model.resolutions : undefined,
      chooseResolution: (value: string) =>
        state.setState({ editModel: { ...editModel, resolution: value } }),
    }
  }
  const offered = mediaModels(catalog.models, kind)
  const choices = offered.map(model => ({ id: model.id, label: labelOf(model) }))
  const automatic = { id: '', label: '自动选模' }
  return {
    name: segments[kind],
    label: choices.find(({ id }) => id === chosen)?.label ?? automatic.label,
    value: chosen ?? '',
    choices: [automatic, ...choices],
    choose: (modelId: Id) =>
      state.setState(({ chosenModels }) => ({
        chosenModels: { ...chosenModels, [kind]: modelId || undefined },
      })),
  }
}

function useChatChoice() {
  const { editor } = useAssistant()
  const catalog = useCatalog()
  const stored = useSession(editor.session, ({ graph }) => graph.assistant?.modelId)
  const models = catalog.assistantModels.chat?.models ?? []
  const automatic = { id: '', label: `默认 · ${defaultChat(catalog)}` }
  const current = models.find(({ id }) => id === stored)
  return {
    name: '对话',
    label: current?.label ?? defaultChat(catalog),
    value: current?.id ?? '',
    choices: [automatic, ...models],
    async choose(modelId: Id) {
      const change = editor.edit(graph => chooseChatModel(graph, modelId || undefined), {
        record: false,
      })
      if (!(await change)) editor.notify('模型选择尚未保存，请重试')
    },
  }
}

interface ListProps {
  label: string
  choices: readonly Choice[]
  value: Id
  onChoose: (id: Id) => void
}

/** One of several models, by mouse or by arrow keys. */
function ChoiceList({ label, choices, value, onChoose }: ListProps) {
  const list = useRef<HTMLDivElement>(null)
  const options = () => [...(list.current?.querySelectorAll<HTMLElement>('[role="option"]') ?? [])]
  // Not earlier: until the panel is shown, nothing in it takes the focus.
  useEffect(() => {
    const chosen = list.current?.querySelector<HTMLElement>('[aria-selected="true"]')
    chosen?.focus({ preventScroll: true })
    chosen?.scrollIntoView({ block: 'nearest' })
  }, [])
  return (
    <div
      ref={list}
      role="listbox"
      aria-label={label}
      className="model-choices"
      onKeyDown={event => {
        if (isComposing(event)) return
        const all = options()
        const at = all.indexOf(document.activeElement as HTMLElement)
        const to = moveByKey(event.key, at, all.length)
        if (to !== null) all[to].focus()
        else if (event.key === 'Enter' || event.key === ' ') all[at]?.click()
        else return
        event.preventDefault()
      }}
    >
      {choices.map(choice => (
        <div
          key={choice.id}
          role="option"
          tabIndex={choice.id === value ? 0 : -1}
          aria-selected={choice.id === value}
          className={classes(choice.id === value && 'is-chosen')}
          onClick={() => onChoose(choice.id)}
        >
          <span className="clip">{choice.label}</span>
          {choice.id === value && <Icon of={Check} />}
        </div>
      ))}
    </div>
  )
}
