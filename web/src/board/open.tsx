/** Opens the older board of the canvas with the `id` in the address. Only the development server shows it. */
import '../ui/tokens.css'
import '../ui/base.css'

import { createRoot } from 'react-dom/client'
import { createCanvasSession } from '../store/create-session'
import { ItemBoard } from './ItemBoard'

const query = new URLSearchParams(window.location.search)
const request = window.fetch.bind(window)
const session = createCanvasSession({ request })
document.documentElement.dataset.desktopTheme = query.get('theme') ?? 'light'
await session.open(query.get('id') ?? '')
createRoot(document.getElementById('root') as HTMLElement).render(
  <ItemBoard session={session} request={request} />,
)
