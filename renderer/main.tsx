import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { FirstPage } from './library/first-page'
import './page.css'

const root = document.getElementById('root')
if (root) {
  createRoot(root).render(
    <StrictMode>
      <FirstPage />
    </StrictMode>,
  )
}
