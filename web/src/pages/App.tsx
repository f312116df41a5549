import type { ComponentType } from 'react'
import { addresses } from '../host/addresses'
import { useAddress } from '../host/router'
import type { CanvasRuntime } from '../host/runtime'
import { EditorPage } from './editor/EditorPage'
import { Frame } from './frame/Frame'
import { MediaTools } from './frame/MediaTools'
import { SavedFiles } from './frame/SavedFiles'
import { UpdateProvider } from './frame/updates'
import { HistoryPage } from './history/HistoryPage'
import { LibraryPage } from './library/LibraryPage'
import { NotFound } from './NotFound'
import { SettingsPage } from './settings/SettingsPage'
import { StatisticsPage } from './statistics/StatisticsPage'

/** The root view: what belongs to every page, and the page for the current address. */
export function App({ runtime }: { runtime: CanvasRuntime }) {
  return (
    <UpdateProvider>
      <Frame>
        <CurrentPage runtime={runtime} />
      </Frame>
      <MediaTools request={runtime.request} />
      <SavedFiles />
    </UpdateProvider>
  )
}

interface PageProps {
  runtime: CanvasRuntime
}

const pages: Readonly<Record<string, ComponentType<PageProps>>> = {
  [addresses.library]: LibraryPage,
  [addresses.olderLibrary]: LibraryPage,
  [addresses.editor]: VisitedCanvas,
  [addresses.history]: HistoryPage,
  [addresses.statistics]: StatisticsPage,
  [addresses.settings]: SettingsPage,
}

function CurrentPage({ runtime }: PageProps) {
  const { path } = useAddress()
  const Page = Object.hasOwn(pages, path) ? pages[path] : NotFound
  return <Page runtime={runtime} />
}

/** A new visit is a new editor, also when the first edit has given the canvas its id meanwhile. */
function VisitedCanvas({ runtime }: PageProps) {
  const { query, visit } = useAddress()
  return (
    <EditorPage
      key={visit}
      runtime={runtime}
      canvasId={query.get('id')}
      fitOnOpen={query.get('fit') === '1'}
    />
  )
}
