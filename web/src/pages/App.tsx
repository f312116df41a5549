import { useAddress } from '../host/router'
import type { CanvasRuntime } from '../host/runtime'
import { EditorPage } from './editor/EditorPage'
import { Frame } from './frame/Frame'
import { MediaTools } from './frame/MediaTools'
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
    </UpdateProvider>
  )
}

function CurrentPage({ runtime }: { runtime: CanvasRuntime }) {
  const { path, query, visit } = useAddress()
  switch (path) {
    case '/':
    case '/playground/ai-edit/library':
      return <LibraryPage runtime={runtime} />
    case '/playground/ai-edit':
      // A new visit is a new editor, also when the first edit has given the canvas its id meanwhile.
      return (
        <EditorPage
          key={visit}
          runtime={runtime}
          canvasId={query.get('id')}
          fitOnOpen={query.get('fit') === '1'}
        />
      )
    case '/settings':
      return <SettingsPage runtime={runtime} />
    case '/history':
      return <HistoryPage runtime={runtime} />
    case '/generation-stats':
      return <StatisticsPage runtime={runtime} />
    default:
      return <NotFound />
  }
}
