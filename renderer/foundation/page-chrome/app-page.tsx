/*
 * Lays out a top-level page as a `main` element around one content box, and its heading as a
 * separate `header` for the caller to place among the children. Neither keeps any state. The
 * optional back action passes through the header as a label and a click handler.
 */
import type { ComponentProps, ReactNode } from 'react'
import { classNames } from '../controls'
import { AppPageBackButton, type AppPageBackButtonProps } from './app-page-back-button'
import type { IconComponent } from './icon-component'
import './page-chrome.css'

export interface AppPageProps extends ComponentProps<'main'> {
  contentClassName?: string | undefined
}

/** The frame of a top-level page. Its left edge stays free for the floating rail. */
export function AppPage({ className, contentClassName, children, ...props }: AppPageProps) {
  // `data-slot` stands before the spread, so a caller may replace it. `className` stands after it
  // and is merged, so `app-page` stays on the element.
  return (
    <main data-slot="app-page" {...props} className={classNames('app-page', className)}>
      <div className={classNames('app-page-content', contentClassName)}>{children}</div>
    </main>
  )
}

export interface AppPageHeaderProps {
  title: ReactNode
  icon?: IconComponent | undefined
  description?: ReactNode
  backAction?: AppPageBackButtonProps | undefined
  className?: string | undefined
}

export function AppPageHeader({ title, icon: Icon, description, backAction, className }: AppPageHeaderProps) {
  // With a description the row aligns to its top, which keeps the back button level with the title
  // instead of centred between two lines.
  return (
    <header className={classNames('flex gap-3.5', description ? 'items-start' : 'items-center', className)}>
      {backAction && <AppPageBackButton label={backAction.label} onClick={backAction.onClick} />}
      <div className="min-w-0">
        <h1 className="flex items-center gap-2.5 text-xl font-semibold tracking-title wrap-anywhere">
          {Icon && <Icon size={20} className="text-fg-secondary" />}
          {title}
        </h1>
        {description && <p className="mt-0.5 text-fg-secondary">{description}</p>}
      </div>
    </header>
  )
}
