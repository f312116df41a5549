import { createContext, useContext } from 'react'
import { useStore } from 'zustand'
import { createStore, type StoreApi } from 'zustand/vanilla'
import { canvasAssetUrl } from '../api/assets'
import { keptSelection } from '../model/flow/selection'
import type { Item } from '../model/geometry/box'
import { layoutItems } from '../model/geometry/items'
import { nodeModel } from '../model/models/choices'
import { mediaOfKind } from '../model/models/series'
import type { Dataflow, DataflowNode, Id } from '../model/types'
import { createNodeRunner, type NodeRunner } from '../runs/node-runner'
import { createModelCatalog, type ModelCatalog } from '../store/model-catalog'
import type { CanvasSession, EditOptions } from '../store/session'
import { createGestures, type Gestures } from './gestures/gesture'
import { createMeasurer, type Measurer } from './measurer'
import type { PointSetting } from './points'
import { buildScene, type Scene } from './scene'
import { createViewport, type Viewport } from './viewport'

/** To the right (1) or to the left (-1). */
export type Direction = 1 | -1

/** What the user is in the middle of. Nothing of it is stored. */
export interface EditorState {
  selectedLink: Id | null
  hoveredLink: Id | null
  /** The card that takes the images of the one being moved. */
  stackTarget: Id | null
  /** The stack whose pictures lie side by side. */
  spread: { nodeId: Id; direction: Direction } | null
  isImporting: boolean
  editedNote: Id | null
  renamedGroup: Id | null
  points: PointSetting | null
  question: { text: string; answer: (yes: boolean) => void } | null
}

/**
 * What opens from the picture on a card. Each is there as soon as it is built, and its word appears on the cards
 * then.
 */
export interface PictureEditors {
  /** Lets the user mark places for the assistant, beginning with the mark of that id. */
  mark?(nodeId: Id, assetId: Id, markId?: string): void
  addToChat?(nodeId: Id, assetId: Id): void
  expand?(nodeId: Id): void
  retouch?(nodeId: Id, mode: 'remove-bg' | 'layers' | 'erase'): void
  editMask?(nodeId: Id): void
  /** Keeps a result that was only shown so far; false when it could not be stored. */
  adoptPreview?(nodeId: Id): Promise<boolean>
  /** For the edit job that a card waits for. */
  controlJob?(nodeId: Id, action: 'stop' | 'query' | 'again'): void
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
  runner: NodeRunner
  editors: PictureEditors

  isEditable(): boolean
  /** Changes the graph as the user's next step; the message of the step before goes. */
  edit(change: (graph: Dataflow) => Dataflow, options?: EditOptions): Promise<boolean>
  select(ids: Iterable<Id>): void
  selectLink(id: Id): void
  /** Where a picture, film or sound of this canvas is loaded from; empty while there is no canvas yet. */
  assetUrl(assetId: Id, options?: { width?: number; cover?: boolean }): string
  /** What can be selected and moved, where it is drawn. */
  items(): Item[]
  notify(message: string): void
  ask(question: string): Promise<boolean>
}

interface Options {
  session: CanvasSession
  request: typeof fetch
  preview?: boolean
}

export function createEditor({ session, request, preview = false }: Options): Editor {
  const state = createStore<EditorState>(() => ({
    selectedLink: null,
    hoveredLink: null,
    stackTarget: null,
    spread: null,
    isImporting: false,
    editedNote: null,
    renamedGroup: null,
    points: null,
    question: null,
  }))
  const measures = createMeasurer()
  const catalog = createModelCatalog(request)
  const viewport = createViewport(session)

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
  session.state.subscribe(({ graph, selection }, before) => {
    if (graph === before.graph) return
    rebuild()
    const kept = keptSelection(graph, selection)
    if (kept !== selection) session.select(kept)
    const { selectedLink } = state.getState()
    if (selectedLink && !scene.getState().wires.has(selectedLink)) {
      state.setState({ selectedLink: null })
    }
  })
  measures.state.subscribe(rebuild)
  catalog.state.subscribe(rebuild)

  const isEditable = () => {
    const { editable, opening } = session.state.getState()
    return editable && !opening && !preview
  }

  return {
    session,
    request,
    preview,
    state,
    scene,
    measures,
    viewport,
    gestures: createGestures(viewport, scene),
    catalog,
    runner: createNodeRunner({ session, catalog, request, isEditable }),
    editors: {},

    isEditable,
    edit(change, options) {
      if (preview) return Promise.resolve(false)
      session.setStatus('')
      return session.edit(change, options)
    },
    select(ids) {
      const selection = new Set(ids)
      const { spread } = state.getState()
      const staysOpen = spread && selection.has(spread.nodeId)
      state.setState({ selectedLink: null, spread: staysOpen ? spread : null })
      session.select(selection)
    },
    selectLink(id) {
      state.setState({ selectedLink: id, spread: null })
      session.select([])
    },
    assetUrl(assetId, options) {
      const { canvasId } = session.state.getState()
      return canvasId ? canvasAssetUrl(canvasId, assetId, options) : ''
    },
    items: () => layoutItems(scene.getState().graph, measures.state.getState()),
    notify: message => session.setStatus(message),
    ask: text =>
      new Promise(resolve => {
        const answer = (yes: boolean) => {
          state.setState({ question: null })
          resolve(yes)
        }
        state.setState({ question: { text, answer } })
      }),
  }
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

export function useScene<T>(slice: (scene: Scene) => T): T {
  return useStore(useEditor().scene, slice)
}

export function useEditable(): boolean {
  const { session, preview } = useEditor()
  return useStore(session.state, ({ editable, opening }) => editable && !opening && !preview)
}
