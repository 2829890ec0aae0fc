import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { I18nProvider } from './foundation/texts/i18n'
import { App } from './library/app'
import { ErrorBoundary } from './library/error-boundary'
import { QueryCacheProvider } from './library/query-cache-provider'
import { initializeAnalytics } from './library/shell/analytics/analytics'
import appIconUrl from './library/shell/app-icon.png'
import { applyProductPalette } from './library/shell/product-palette'
import './page.css'
import { parts } from './parts'

document.head.append(Object.assign(document.createElement('link'), { rel: 'icon', type: 'image/png', href: appIconUrl }))
applyProductPalette()
initializeAnalytics()

const root = document.getElementById('root')
if (root) {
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
