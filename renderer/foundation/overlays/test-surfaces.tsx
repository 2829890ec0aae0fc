import type { ReactNode } from 'react'
import { render } from 'vitest-browser-react'
import { I18nProvider } from '../texts/i18n'
import { TooltipProvider } from './tooltip'

/** Renders surfaces as they stand in the program, beside a place to press outside of them. */
export const renderSurfaces = (children: ReactNode) =>
  render(
    <I18nProvider>
      <TooltipProvider>
        <div className="flex flex-wrap items-start gap-4 p-4">{children}</div>
        <button type="button" style={{ position: 'fixed', right: 0, bottom: 0 }}>
          Elsewhere
        </button>
      </TooltipProvider>
    </I18nProvider>,
  )

export const slot = (name: string) => document.querySelector<HTMLElement>(`[data-slot="${name}"]`)

export const zIndexOf = (name: string) => Number(slot(name)?.style.zIndex)
