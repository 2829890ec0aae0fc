/*
 * Frames one section of the home page: a header with title, count and actions, the column headings
 * where a list needs them, and the items as children. It keeps no state, so what it shows follows
 * from its props.
 */
import type { ReactNode } from 'react'
import { CountBadge } from '../../foundation/controls'
import {
  AppPageBackButton,
  type AppPageBackButtonProps,
  type IconComponent,
  libraryEntityListColumnTemplate,
} from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import type { LibraryViewMode } from '../../library/collections/library-view-mode'
import './home.css'

export interface HomeSectionProps {
  /**
   * Has to be unique on the page, because the id of the heading is made from it: 'home-projects'
   * gives 'home-projects-title', which names the section for assistive technology.
   */
  id: string
  backAction?: AppPageBackButtonProps | undefined
  icon: IconComponent
  title: string
  description: string
  count: number
  actions: ReactNode
  /** The header stays at the top of the page while the items scroll. */
  fixedHeader?: boolean
  viewMode: LibraryViewMode
  /** Above the rows of a list. */
  showsColumns?: boolean
  children: ReactNode
}

export function HomeSection({
  id,
  backAction,
  icon: Icon,
  title,
  description,
  count,
  actions,
  fixedHeader = false,
  viewMode,
  showsColumns = true,
  children,
}: HomeSectionProps) {
  // React writes false on a data attribute as the text "false", so the attribute would still be
  // present. Turning false into undefined leaves it out.
  return (
    <section id={id} aria-labelledby={`${id}-title`} data-fixed-header={fixedHeader || undefined} className="home-section">
      <div className="home-section-head">
        <header className="home-section-header">
          {backAction && <AppPageBackButton {...backAction} />}
          <div className="min-w-0 flex-1">
            <h2 id={`${id}-title`} className="home-section-title">
              <Icon size={18} className="text-fg-secondary" />
              {title}
              <CountBadge>{count}</CountBadge>
            </h2>
            <p className="text-xs text-fg-muted">{description}</p>
          </div>
          <div className="home-section-actions">{actions}</div>
        </header>
        {viewMode === 'list' && showsColumns && <LibraryListHeader />}
      </div>
      {children}
    </section>
  )
}

/**
 * The cells fill the grid in order, so the empty spans hold the places of columns without a
 * heading. Leaving one out would move the later headings over the wrong columns. The seven cells
 * have to fit libraryEntityListColumnTemplate.
 */
function LibraryListHeader() {
  const { t } = useI18n()
  return (
    <div className="home-list-header" style={{ gridTemplateColumns: libraryEntityListColumnTemplate }}>
      <span />
      <span />
      <span>{t('common.columns.name')}</span>
      <span className="text-center">{t('common.columns.workspace')}</span>
      <span>{t('common.sort.updatedAt')}</span>
      <span>{t('common.sort.createdAt')}</span>
      <span />
    </div>
  )
}
