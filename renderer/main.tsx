/*
 * Starts the renderer: it sets the window's icon, palette and analytics, then mounts the React
 * tree with the list of parts handed to App. The text module is imported for its side effects and
 * stands first, so that it is evaluated before the modules imported below it.
 */
import './all-texts'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { I18nProvider } from './foundation/texts/i18n'
import { App } from './app/app'
import { ErrorBoundary } from './app/error-boundary'
import { QueryCacheProvider } from './library/query-cache-provider'
import { initializeAnalytics } from './library/analytics/analytics'
import appIconUrl from './app/app-icon.png'
import { applyProductPalette } from './app/product-palette'
import './page.css'
import { parts } from './parts'

// The icon's address comes from the bundler, so the link is built here and not written into the
// HTML page.
document.head.append(Object.assign(document.createElement('link'), { rel: 'icon', type: 'image/png', href: appIconUrl }))
// Runs before the first render, so that components don't first appear without the palette.
applyProductPalette()
initializeAnalytics()

const root = document.getElementById('root')
// On a page without a `root` element nothing is mounted and no error is raised.
if (root) {
  // The nesting order matters: ErrorBoundary and App are inside both providers and can use texts
  // and cached queries. In development StrictMode runs effects an extra time, so effects below it
  // must clean up after themselves.
  createRoot(root).render(
    <StrictMode>
      <I18nProvider>
        <QueryCacheProvider>
          <ErrorBoundary>
            <App parts={parts} />
          </ErrorBoundary>
        </QueryCacheProvider>
      </I18nProvider>
    </StrictMode>,
  )
}
