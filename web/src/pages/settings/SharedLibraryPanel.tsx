import { FolderForm } from '../../shared-library/FolderForm'
import { useActions } from '../../ui/use-actions'

/** Which folder is shared with other machines. */
export function SharedLibraryPanel({ request }: { request: typeof fetch }) {
  const actions = useActions()
  return (
    <div className="setting-form">
      <FolderForm request={request} actions={actions} />
    </div>
  )
}
