/*
 * Provides the two parts of a page for browsing resources: a toolbar and the layout below it.
 * Neither keeps state. The caller holds the view and the search text, and should give both parts
 * the same `view`, since the toolbar changes it and the layout arranges itself by it.
 */
import type { ReactNode } from 'react'
import { classNames, Input } from '../../foundation/controls'
import type { LibraryViewMode } from './library-view-mode'
import { LibraryViewModeControl } from './library-view-mode-control'
import './resource-browser.css'

export interface ResourceBrowserToolbarProps {
  view: LibraryViewMode
  onViewChange: (view: LibraryViewMode) => void
  search: string
  onSearchChange: (search: string) => void
  /** Also names the field. */
  searchPlaceholder: string
  /** Stand after the switch between cards and list. */
  actions?: ReactNode
  /** Stand before the search field. */
  searchActions?: ReactNode
}

/**
 * The search text is passed on with every keystroke, untrimmed; filtering is up to the caller.
 */
export function ResourceBrowserToolbar({
  view,
  onViewChange,
  search,
  onSearchChange,
  searchPlaceholder,
  actions,
  searchActions,
}: ResourceBrowserToolbarProps) {
  return (
    <div className="flex flex-none flex-wrap items-center gap-2">
      <LibraryViewModeControl value={view} onValueChange={onViewChange} />
      {actions}
      <div className="ms-auto flex items-center gap-2">
        {searchActions}
        <Input
          type="search"
          value={search}
          placeholder={searchPlaceholder}
          aria-label={searchPlaceholder}
          className="w-56"
          onChange={(event) => onSearchChange(event.target.value)}
        />
      </div>
    </div>
  )
}

export interface ResourceBrowserLayoutProps {
  view: LibraryViewMode
  browser: ReactNode
  /** Beside the list. Cards take all the room; their details go elsewhere. */
  inspector?: ReactNode
  className?: string
}

/**
 * The inspector is drawn only in the list view and is unmounted on a switch to cards, so state
 * kept inside it is lost then.
 */
export function ResourceBrowserLayout({ view, browser, inspector, className }: ResourceBrowserLayoutProps) {
  return (
    <div data-view={view} className={classNames('resource-browser', className)}>
      <div className="resource-browser-pane">{browser}</div>
      {view === 'list' && inspector && <div className="resource-browser-inspector">{inspector}</div>}
    </div>
  )
}
