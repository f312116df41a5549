import { createRoot } from 'react-dom/client'
import './ui/tokens.css'
import './ui/base.css'

const root = document.getElementById('root')
if (root) createRoot(root).render(<h1>澄岚云笺</h1>)
