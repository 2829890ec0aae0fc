import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { I18nProvider } from './foundation/texts/i18n'
import { App } from './library/app'
import { ErrorBoundary } from './library/error-boundary'
import { QueryCacheProvider } from './library/query-cache-provider'
import './page.css'

const root = document.getElementById('root')
if (root) {
  createRoot(root).render(
    <StrictMode>
      <I18nProvider>
        <QueryCacheProvider>
          <ErrorBoundary>
            <App />
          </ErrorBoundary>
        </QueryCacheProvider>
      </I18nProvider>
    </StrictMode>,
  )
}
