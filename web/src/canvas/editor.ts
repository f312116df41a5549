import { createContext, useContext } from 'react'
import { useStore } from 'zustand'
import { createStore, type StoreApi } from 'zustand/vanilla'
import { keptSelection } from '../model/flow/selection'
import type { Item } from '../model/geometry/box'
import { layoutItems } from '../model/geometry/items'
import { nodeModel } from '../model/models/choices'
import { mediaOfKind } from '../model/models/series'
import type { Dataflow, DataflowNode, Id } from '../model/types'
import type { Direction } from '../nodes/card'
import { createNodeRunner, type NodeRunner } from '../runs/node-runner'
import { createModelCatalog, type ModelCatalog } from '../store/model-catalog'
import type { CanvasSession, EditOptions } from '../store/session'
import { createGestures, type Gestures } from './gestures/gesture'
import { createMeasures, type Measures } from './measures'
import { buildScene, type Scene } from './scene'
import { createViewport, type Viewport } from './viewport'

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
  question: { text: string; answer: (yes: boolean) => void } | null
}

/** One open canvas as its parts share it. Everything here works without React. */
export interface Editor {
  session: CanvasSession
  request: typeof fetch
  /** Only to look at. */
  preview: boolean
  state: StoreApi<EditorState>
  scene: StoreApi<Scene>
  measures: Measures
  viewport: Viewport
  gestures: Gestures
  catalog: ModelCatalog
  runner: NodeRunner

  isEditable(): boolean
  /** Changes the graph as the user's next step; the message of the step before goes. */
  edit(change: (graph: Dataflow) => Dataflow, options?: EditOptions): Promise<boolean>
  select(ids: Iterable<Id>): void
  selectLink(id: Id): void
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
    question: null,
  }))
  const measures = createMeasures()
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
