import { createContext, useContext } from 'react'
import { useStore } from 'zustand'
import { createStore, type StoreApi } from 'zustand/vanilla'
import { canvasAssetUrl } from '../api/assets'
import { itemOf, keptSelection } from '../model/flow/selection'
import type { Item } from '../model/geometry/box'
import { layoutItems } from '../model/geometry/items'
import type { PanelPlace } from '../model/geometry/view'
import { nodeModel } from '../model/models/choices'
import { mediaOfKind } from '../model/models/series'
import { type Busy, busyState } from '../model/nodes/run-state'
import type { Dataflow, DataflowNode, Id } from '../model/types'
import { type BoardJobs, createBoardJobs } from '../runs/board-jobs'
import { createPictureEdits, type PictureEdits } from '../runs/edits/picture-edits'
import { createNodeRunner, type NodeRunner } from '../runs/node-runner'
import { createRunningWork, type RunningWork } from '../runs/running-work'
import { createStitches, type Stitches } from '../runs/stitches'
import { createModelCatalog, type ModelCatalog } from '../store/model-catalog'
import type { CanvasSession, CanvasSessionState, EditOptions } from '../store/session'
import { useSession } from '../store/use-session'
import { motion } from '../ui/motion'
import { createGestures, type Gestures } from './gestures/gesture'
import { createMeasurer, type Measurer } from './measurer'
import type { Open } from './open'
import { buildScene, type Scene } from './scene'
import { revealNode } from './view-commands'
import { createViewport, type Viewport } from './viewport'

/** What the user is in the middle of. Nothing of it is stored. */
export interface EditorState {
  /** Cards, notes and groups. */
  selection: ReadonlySet<Id>
  selectedLink: Id | null
  hoveredLink: Id | null
  /** The card that takes the images of the one being moved. */
  stackTarget: Id | null
  /** One thing at a time lies open over the canvas. */
  open: Open | null
  isImporting: boolean
  /** What the assistant covers of the stage. */
  panel?: PanelPlace
  question: { text: string; answer: (yes: boolean) => void } | null
}

/** What cards ask of the assistant about a picture. */
export interface PictureAssistant {
  /** Lets the user mark places, beginning with the mark of that id. */
  mark(nodeId: Id, assetId: Id, markId?: string): void
  /** Lets the user talk about the picture. */
  discuss(nodeId: Id, assetId: Id): void
}

/** One open canvas as its parts share it. Everything here works without React. */
export interface Editor {
  session: CanvasSession
  request: typeof fetch
  /** Only to look at. */
  preview: boolean
  state: StoreApi<EditorState>
  scene: StoreApi<Scene>
  measures: Measurer
  viewport: Viewport
  gestures: Gestures
  catalog: ModelCatalog
  /** Everything that this window waits for. */
  work: RunningWork
  runner: NodeRunner
  /** Paid edits of pictures. */
  edits: PictureEdits
  /** Edits that the server places on the canvas itself. */
  boardJobs: BoardJobs
  /** Edited regions that go back into their pictures. */
  stitches: Stitches
  /** Missing where a canvas is only shown. */
  assistant?: PictureAssistant

  isEditable(): boolean
  /**
   * Changes the graph as the user's next step; the message of the step before goes. It stays when this is none, and while
   * words are typed.
   */
  edit(change: (graph: Dataflow) => Dataflow, options?: EditOptions): Promise<boolean>
  select(ids: Iterable<Id>): void
  selectLink(id: Id): void
  /** Opens this in place of what was open. */
  open(what: Open): void
  /** With an id only what is open for that card, note or group. */
  close(id?: Id): void
  /** Where a picture, film or sound of this canvas is loaded from; empty while there is no canvas yet. */
  assetUrl(assetId: Id, options?: { width?: number; cover?: boolean }): string
  /** What can be selected and moved, where it is drawn. */
  items(): Item[]
  /** A message of success leaves by itself, all others stay. */
  notify(message: string, options?: { isSuccess?: boolean }): void
  ask(question: string): Promise<boolean>
}

interface Options {
  session: CanvasSession
  request: typeof fetch
  preview?: boolean
  /** For a graph whose files lie elsewhere. */
  assetUrl?: Editor['assetUrl']
}

export function createEditor(options: Options): Editor {
  const { session, request, preview = false } = options
  const state = createStore<EditorState>(() => ({
    selection: new Set(),
    selectedLink: null,
    hoveredLink: null,
    stackTarget: null,
    open: null,
    isImporting: false,
    question: null,
  }))
  const measures = createMeasurer()
  const catalog = createModelCatalog(request)
  const viewport = createViewport(session)
  const work = createRunningWork(session)

  const protocolOf = (node: DataflowNode) => {
    const media = mediaOfKind(node.kind)
    if (media !== 'video') return undefined
    const { models, modelDefaults } = catalog.state.getState()
    return nodeModel(node, models, modelDefaults[media]).model?.providerProtocol
  }
  const build = (before?: Scene) =>
    buildScene(session.state.getState().graph, measures.state.getState(), protocolOf, before)
  const scene = createStore<Scene>(() => build())
  const rebuild = () => scene.setState(build(scene.getState()), true)
  const select = (ids: Iterable<Id>, selectedLink: Id | null = null) => {
    const selection = new Set(ids)
    const { open } = state.getState()
    const closes = open?.what === 'stack' && !selection.has(open.id)
    state.setState({ selection, selectedLink, ...(closes && { open: null }) })
  }
  /** Lets go of what is no longer on the canvas. */
  const forgetRemoved = ({ graph, wires, boxes }: Scene) => {
    const { selection, selectedLink, open } = state.getState()
    const kept = keptSelection(graph, selection)
    const isLinkGone = selectedLink !== null && !wires.has(selectedLink)
    if (kept !== selection || isLinkGone) select(kept, isLinkGone ? null : selectedLink)
    const about = open?.id
    const isPresent = !about || boxes.has(about) || graph.groups?.some(({ id }) => id === about)
    if (!isPresent) state.setState({ open: null })
  }
  const selectStored = ({ graph, selectedId }: CanvasSessionState) =>
    select(selectedId ? [itemOf(graph, selectedId)] : [])
  selectStored(session.state.getState())
  session.state.subscribe((now, before) => {
    if (now.selectedId !== before.selectedId) selectStored(now)
    if (now.graph === before.graph) return
    rebuild()
    forgetRemoved(scene.getState())
  })
  measures.state.subscribe(rebuild)
  catalog.state.subscribe(rebuild)

  const isEditable = () => {
    const { editable, opening } = session.state.getState()
    return editable && !opening && !preview
  }

  const assetUrl: Editor['assetUrl'] = (assetId, size) => {
    const { canvasId } = session.state.getState()
    return canvasId ? canvasAssetUrl(canvasId, assetId, size) : ''
  }

  let leaving: ReturnType<typeof setTimeout> | undefined
  const notify: Editor['notify'] = (message, { isSuccess = false } = {}) => {
    session.setStatus(message)
    clearTimeout(leaving)
    const leave = () => session.state.getState().status === message && session.setStatus('')
    if (isSuccess) leaving = setTimeout(leave, motion.success * 1000)
  }

  const editor: Editor = {
    session,
    request,
    preview,
    state,
    scene,
    measures,
    viewport,
    gestures: createGestures(viewport, scene),
    catalog,
    work,
    runner: createNodeRunner({
      session,
      work,
      catalog,
      request,
      isEditable,
      measures: measures.state.getState,
    }),
    edits: createPictureEdits({
      session,
      work,
      catalog,
      request,
      isEditable,
      measures: measures.state.getState,
      reveal: nodeId => revealNode(editor, nodeId),
    }),
    boardJobs: createBoardJobs({
      session,
      work,
      request,
      onPlaced: nodeId => select([nodeId]),
    }),
    stitches: createStitches({ session, work, request, isEditable }),

    isEditable,
    edit(change, options) {
      if (preview) return Promise.resolve(false)
      if (options?.record !== false && !options?.typing) session.setStatus('')
      return session.edit(change, options)
    },
    select: ids => select(ids),
    selectLink: id => select([], id),
    open: what => state.setState({ open: what }),
    close(id) {
      if (!id || state.getState().open?.id === id) state.setState({ open: null })
    },
    assetUrl: options.assetUrl ?? assetUrl,
    items: () => layoutItems(scene.getState().graph, measures.state.getState()),
    notify,
    ask: text =>
      new Promise(resolve => {
        const answer = (yes: boolean) => {
          state.setState({ question: null })
          resolve(yes)
        }
        state.setState({ question: { text, answer } })
      }),
  }
  return editor
}

const Context = createContext<Editor | null>(null)

export const EditorProvider = Context.Provider

export function useEditor(): Editor {
  const editor = useContext(Context)
  if (!editor) throw new Error('not inside a canvas')
  return editor
}

/** One slice of what the user is in the middle of. */
export function useEditorState<T>(slice: (state: EditorState) => T): T {
  return useStore(useEditor().state, slice)
}

/** Whether a node is at work. */
export function useBusy(node: DataflowNode): Busy {
  return useSession(useEditor().session, ({ runs }) => busyState(node, runs.has(node.id)))
}

/** What is open for this card, note or group, when it is this. */
export function useOpen<What extends Open['what']>(what: What, id: Id): Open<What> | undefined {
  return useEditorState(({ open }) =>
    open?.what === what && open.id === id ? (open as Open<What>) : undefined,
  )
}

export function useScene<T>(slice: (scene: Scene) => T): T {
  return useStore(useEditor().scene, slice)
}

export function useEditable(): boolean {
  const { session, preview } = useEditor()
  return useStore(session.state, ({ editable, opening }) => editable && !opening && !preview)
}
