/*
 * Mounts the gallery page, then starts the forced states, which also watch the head for styles
 * added later.
 */
import '../all-texts'
import '../page.css'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { ControlsPage } from './controls-page'
import { followForcedStates } from './forced-states'

const root = document.getElementById('root')
if (root) {
  createRoot(root).render(
    <StrictMode>
      <ControlsPage />
    </StrictMode>,
  )
}
followForcedStates()
