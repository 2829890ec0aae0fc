import { Search } from 'lucide-react'
import type { ReactNode } from 'react'
import { isOneOf } from '#schema/record-reading'
import { Input, Segment, Segments } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { worldStylePresetCategoryFilters } from './style-presentation'

const VIEWS = ['mine', ...worldStylePresetCategoryFilters] as const
export type StyleLibraryView = (typeof VIEWS)[number]

export interface WorldStyleLibraryNavigationProps {
  view: StyleLibraryView
  query: string
  actions?: ReactNode
  onViewChange: (view: StyleLibraryView) => void
  onQueryChange: (query: string) => void
}

/** The world's own styles and the categories of presets, with a search. */
export function WorldStyleLibraryNavigation({ view, query, actions, onViewChange, onQueryChange }: WorldStyleLibraryNavigationProps) {
  const { t } = useI18n()
  const placeholder = t(view === 'mine' ? 'worlds.styles.searchMyStylesPlaceholder' : 'worlds.styles.searchPlaceholder')
  return (
    <div className="flex flex-none items-center gap-2">
      <Segments
        aria-label={t('worlds.styles.tabs.label')}
        value={view}
        className="mr-auto overflow-x-auto"
        onValueChange={(next) => isOneOf(VIEWS, next) && onViewChange(next)}
      >
        {VIEWS.map((id) => (
          <Segment key={id} value={id} className="flex-none">
            {t(id === 'mine' ? 'worlds.styles.tabs.mine' : `worlds.styles.presetCategory.${id}`)}
          </Segment>
        ))}
      </Segments>
      <Input
        value={query}
        aria-label={placeholder}
        placeholder={placeholder}
        suffix={<Search size={14} />}
        containerClassName="w-52 flex-none"
        onChange={(event) => onQueryChange(event.target.value)}
      />
      {actions}
    </div>
  )
}
