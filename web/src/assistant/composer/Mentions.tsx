import { type Ref, type RefObject, useImperativeHandle, useMemo, useRef, useState } from 'react'
import { type MentionedNode, mentionedNodes } from '../../model/assistant/mentions'
import { unique } from '../../model/flow/values'
import type { MediaKind } from '../../model/models/catalog'
import { nodeTitle } from '../../model/models/choices'
import type { Id } from '../../model/types'
import { Floating } from '../../ui/Floating'
import { isComposing, moveByKey } from '../../ui/keys'
import { mediaModels } from '../models'
import { addReferences, referencesFor } from '../references'
import { useAssistant, useAssistantState } from '../state'
import { useCatalog } from '../use-catalog'
import { useMarked } from '../use-references'

/** Keys of the text field that are meant for the list. */
export interface MentionsKeys {
  take(event: React.KeyboardEvent): boolean
}

interface Props {
  ref: Ref<MentionsKeys>
  anchor: RefObject<HTMLElement | null>
  /** What is typed after the “@”; undefined while there is none. */
  query: string | undefined
  onClose: () => void
  /** Takes the typed name away. */
  onChosen: () => void
}

interface Entry {
  id: Id
  group: string
  label: string
  detail?: string
  assetId?: Id
  words: string
  choose(): boolean
}

const mediaGroups: Readonly<Record<MediaKind, string>> = { image: '生图模型', video: '视频模型' }

/** The nodes and models that the typed name may mean. */
export function Mentions({ ref, anchor, query, onClose, onChosen }: Props) {
  const isOpen = query !== undefined
  const entries = useEntries(isOpen)
  const wanted = query?.trim().toLowerCase() ?? ''
  const found = useMemo(
    () => entries.filter(({ words }) => words.includes(wanted)),
    [entries, wanted],
  )
  const list = useRef<HTMLDivElement>(null)
  const [current, setCurrent] = useState({ wanted, at: 0 })
  const at = current.wanted === wanted ? Math.min(current.at, found.length - 1) : 0

  const choose = (entry: Entry) => {
    if (entry.choose()) onChosen()
    onClose()
  }
  const go = (to: number) => {
    setCurrent({ wanted, at: to })
    list.current?.querySelectorAll('[role="option"]')[to]?.scrollIntoView({ block: 'nearest' })
  }
  useImperativeHandle(ref, () => ({
    take(event) {
      if (!isOpen || isComposing(event) || event.shiftKey) return false
      const isMove = event.key === 'ArrowUp' || event.key === 'ArrowDown'
      const to = isMove ? moveByKey(event.key, at, found.length) : null
      const isChoice = (event.key === 'Enter' || event.key === 'Tab') && found[at]
      if (to !== null) go(to)
      else if (isChoice) choose(found[at])
      else return false
      event.preventDefault()
      return true
    },
  }))

  return (
    <Floating
      ref={list}
      role="listbox"
      aria-label="引用画布或模型"
      className="assistant-mentions"
      open={isOpen}
      anchor={anchor}
      onClose={onClose}
      minWidth={320}
      preferAbove
    >
      {unique(found.map(({ group }) => group)).map(group => (
        <div key={group} role="group" aria-label={group}>
          <p aria-hidden="true">{group}</p>
          {found.map(
            (entry, index) =>
              entry.group === group && (
                <MentionEntry
                  key={entry.id}
                  entry={entry}
                  isCurrent={index === at}
                  onChoose={() => choose(entry)}
                />
              ),
          )}
        </div>
      ))}
      {found.length === 0 && <p className="muted">没有匹配的画布内容或模型</p>}
    </Floating>
  )
}

interface EntryProps {
  entry: Entry
  isCurrent: boolean
  onChoose: () => void
}

function MentionEntry({ entry, isCurrent, onChoose }: EntryProps) {
  const { editor } = useAssistant()
  const { label, detail, assetId } = entry
  return (
    <div
      role="option"
      tabIndex={-1}
      aria-selected={isCurrent}
      // The text field keeps the focus.
      onPointerDown={event => event.preventDefault()}
      onMouseDown={event => event.preventDefault()}
      onClick={onChoose}
    >
      {assetId && <img src={editor.assetUrl(assetId, { width: 128 })} alt="" loading="lazy" />}
      <span className="clip">{label}</span>
      {detail && <small className="clip">{detail}</small>}
    </div>
  )
}

/** All that can be named. Worked out when the list opens; typing only picks among them. */
function useEntries(isOpen: boolean): Entry[] {
  const assistant = useAssistant()
  const { editor, state } = assistant
  const { models, modelDefaults, assistantModels } = useCatalog()
  const media = useAssistantState(now => now.media)
  const mode = useAssistantState(now => now.mode)
  const mayChooseModel = useAssistantState(({ approval, progress }) => !approval && !progress)
  const isMarking = useMarked() !== undefined
  return useMemo(() => {
    if (!isOpen) return []
    const { graph } = editor.session.state.getState()
    const { references } = referencesFor(assistant, '')
    const node = (mention: MentionedNode): Entry => ({
      ...mention,
      group: '画布内容',
      choose: () => addReferences(assistant, [mention.id]),
    })
    const model = (kind: MediaKind | 'chat', group: string) => {
      return ({ id, label = id }: { id: Id; label?: string }): Entry => ({
        id: `${kind} ${id}`,
        group,
        label,
        words: `${id}\n${label}`.toLowerCase(),
        choose() {
          state.setState(now => ({ chosenModels: { ...now.chosenModels, [kind]: id } }))
          return true
        },
      })
    }
    const titleOf = (item: Parameters<typeof nodeTitle>[0]) =>
      nodeTitle(item, models, modelDefaults)
    const nodes = mentionedNodes(graph, titleOf, references.selectedNodeIds ?? []).map(node)
    if (!mayChooseModel) return nodes
    const chat = (assistantModels.chat?.models ?? []).map(model('chat', '对话模型'))
    if (mode === 'discuss' || isMarking) return [...nodes, ...chat]
    return [...nodes, ...chat, ...mediaModels(models, media).map(model(media, mediaGroups[media]))]
  }, [
    isOpen,
    assistant,
    editor,
    state,
    models,
    modelDefaults,
    assistantModels,
    media,
    mode,
    mayChooseModel,
    isMarking,
  ])
}
