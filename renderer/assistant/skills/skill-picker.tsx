/*
 * Opens the skill library in a popover and switches between the list and the detail of one skill.
 * The parent owns the view and the selection; the filter and the search are kept here, so they
 * outlast a visit to a detail page. On each render the entries are built from the current value,
 * the entry to inspect is looked up among them, and either the detail or the filtered list is
 * drawn. Changes go up through onViewChange and onChange and come back as props.
 */
import { ArrowLeft, BookOpen, X } from 'lucide-react'
import { useId, useState } from 'react'
import type { AssistantSkillCatalog } from '#schema/records/assistant-skills'
import { Button, Input } from '../../foundation/controls'
import { Popover, PopoverClose, PopoverContent, PopoverTrigger } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { PANEL_MARKS } from '../dock/dock-state'
import { SkillBrowser } from './skill-browser'
import { AssistantSkillDetail } from './skill-detail'
import { assistantSkillEntries, filterAssistantSkills, type SkillFilter, type SkillId, type SkillSelectionProps } from './skill-entries'

/** The detail of one skill, or without an id the list of all. */
export interface AssistantSkillView {
  id?: SkillId
}

interface SkillPickerProps extends SkillSelectionProps {
  /**
   * While this is undefined the browser gets undefined for its entries instead of a list, so it
   * can tell a missing catalog from a search without results.
   */
  catalog: AssistantSkillCatalog | undefined
  /** Undefined while the library is closed. */
  view: AssistantSkillView | undefined
  onViewChange: (view: AssistantSkillView | undefined) => void
}

/**
 * The rest of the props, value, locked and onChange, is passed on unchanged to whichever of the
 * two pages is shown.
 */
export function AssistantSkillPicker({ catalog, view, onViewChange, ...selection }: SkillPickerProps) {
  const { t } = useI18n()
  const titleId = useId()
  const [filter, setFilter] = useState<SkillFilter>('recommended')
  const [query, setQuery] = useState('')
  const entries = assistantSkillEntries(selection.value, catalog)
  // An id that has no entry, for instance a module while the catalog is missing, gives undefined,
  // and the list is shown in place of a detail.
  const inspected = entries.find(({ id }) => id === view?.id)
  const searchLabel = t('assistantRuntime.skills.search')

  // A search overrides the filter, so the query has to go when a filter is picked; otherwise the
  // click would seem to do nothing.
  function applyFilter(next: SkillFilter) {
    setQuery('')
    setFilter(next)
  }

  // Opening by itself moves no focus, as the automatic focus is prevented. The key on the detail
  // makes a change of skill a new mount, which the focus on its heading relies on.
  return (
    <Popover
      open={view !== undefined}
      onOpenChange={(open) => {
        // Each opening through the trigger starts afresh with the recommended skills. The back
        // button doesn't come through here, so it returns to the list with the filter and search
        // as they were.
        if (open) applyFilter('recommended')
        // An empty object means open with the list, undefined means closed.
        onViewChange(open ? {} : undefined)
      }}
    >
      <PopoverTrigger asChild>
        <Button
          type="button"
          variant="ghostSecondary"
          size="sm"
          aria-label={t('assistantRuntime.skills.choose')}
          iconLeft={<BookOpen size={15} />}
        >
          {t('assistantRuntime.skills.title')}
        </Button>
      </PopoverTrigger>
      <PopoverContent
        {...PANEL_MARKS}
        side="top"
        align="end"
        collisionPadding={16}
        aria-labelledby={titleId}
        className="flex h-[min(520px,var(--radix-popover-content-available-height))] w-144 max-w-[calc(100vw-32px)] flex-col overflow-hidden p-0"
        // The search field or the heading of a skill takes it.
        onOpenAutoFocus={(event) => event.preventDefault()}
      >
        <div className="flex h-13 flex-none items-center gap-2 pr-2.5 pl-4">
          {inspected && (
            <Button
              variant="ghostSecondary"
              size="iconSm"
              className="-ml-1.5"
              aria-label={t('assistantRuntime.skills.back')}
              iconLeft={<ArrowLeft size={16} />}
              onClick={() => onViewChange({})}
            />
          )}
          <h3 id={titleId} className="flex-1 font-semibold">
            {t('assistantRuntime.skills.title')}
          </h3>
          {!inspected && (
            <Input
              autoFocus
              size="sm"
              className="w-56"
              placeholder={searchLabel}
              aria-label={searchLabel}
              value={query}
              onChange={({ target }) => setQuery(target.value)}
            />
          )}
          <PopoverClose asChild>
            <Button variant="ghostSecondary" size="iconSm" aria-label={t('assistantRuntime.skills.close')} iconLeft={<X size={16} />} />
          </PopoverClose>
        </div>
        {inspected ? (
          <AssistantSkillDetail key={inspected.id} entry={inspected} {...selection} />
        ) : (
          <SkillBrowser
            {...selection}
            entries={catalog && filterAssistantSkills(entries, filter, query, t)}
            filter={filter}
            search={query.trim()}
            onFilter={applyFilter}
            onInspect={(id) => onViewChange({ id })}
          />
        )}
      </PopoverContent>
    </Popover>
  )
}
