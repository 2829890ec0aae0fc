import { Check, Plus } from 'lucide-react'
import { DEFAULT_ASSISTANT_SKILLS } from '#schema/records/assistant-skills'
import { Button, classNames, Skeleton } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { AssistantSkillCover } from './skill-cover'
import {
  aboutSkill,
  type AssistantSkillEntry,
  SKILL_LIBRARY_FILTERS,
  type SkillFilter,
  type SkillId,
  type SkillSelectionProps,
  skillName,
  toggleAssistantSkill,
} from './skill-entries'

interface SkillBrowserProps extends SkillSelectionProps {
  /** Undefined until the catalogue has come. */
  entries: readonly AssistantSkillEntry[] | undefined
  filter: SkillFilter
  search: string
  onFilter: (filter: SkillFilter) => void
  onInspect: (id: SkillId) => void
}

export function SkillBrowser({ entries, filter, search, onFilter, ...rowProps }: SkillBrowserProps) {
  const { t } = useI18n()
  const { value, locked, onChange } = rowProps
  const count = value.modules.length + (value.style ? 1 : 0)
  return (
    <>
      <div role="group" aria-label={t('assistantRuntime.skills.categoriesLabel')} className="flex flex-wrap gap-0.5 px-3 pb-2">
        {SKILL_LIBRARY_FILTERS.map((name) => (
          <Button
            key={name}
            variant="ghostSecondary"
            size="sm"
            aria-pressed={name === filter && !search}
            className="px-2 aria-pressed:bg-card4 aria-pressed:text-accent"
            onClick={() => onFilter(name)}
          >
            {t(`assistantRuntime.skills.categories.${name}`)}
          </Button>
        ))}
      </div>
      <div key={`${filter}:${search}`} aria-busy={!entries} className="min-h-0 flex-1 space-y-1 overflow-y-auto px-2 pb-2">
        {entries ? (
          <ul aria-label={t('assistantRuntime.skills.results')} className="space-y-1">
            {entries.map((entry) => (
              <SkillRow key={entry.id} entry={entry} {...rowProps} />
            ))}
          </ul>
        ) : (
          [0, 1, 2].map((place) => <Skeleton key={place} className="h-19" />)
        )}
        {entries?.length === 0 && (
          <div role="status" className="py-16 text-center">
            <p>{t('assistantRuntime.skills.noResults')}</p>
            <p className="text-xs text-fg-muted">{t('assistantRuntime.skills.searchHint')}</p>
          </div>
        )}
      </div>
      <footer className="flex items-center justify-between gap-3 border-t border-border p-2">
        <Button variant="ghostSecondary" size="sm" className="flex-none" onClick={() => onFilter('selected')}>
          {count > 0
            ? interpolateMessage(t('assistantRuntime.skills.selectedCount'), { count })
            : t('assistantRuntime.skills.defaultSelection')}
        </Button>
        {locked ? (
          <p className="pr-2 text-xs text-fg-muted">{t('assistantRuntime.skills.locked')}</p>
        ) : (
          <Button variant="secondary" size="sm" disabled={count === 0} onClick={() => onChange(DEFAULT_ASSISTANT_SKILLS)}>
            {t('assistantRuntime.skills.clear')}
          </Button>
        )}
      </footer>
    </>
  )
}

function SkillRow({
  entry,
  value,
  locked,
  onChange,
  onInspect,
}: SkillSelectionProps & { entry: AssistantSkillEntry; onInspect: (id: SkillId) => void }) {
  const { t } = useI18n()
  const { id, kind, selected } = entry
  return (
    <li className={classNames('flex items-center gap-2 rounded-lg pr-3', selected ? 'bg-fill-selected' : 'hover:bg-fill-hover')}>
      <Button
        variant="none"
        className="flex min-w-0 flex-1 items-center justify-start gap-3 rounded-lg p-1.5 text-left -outline-offset-2"
        onClick={() => onInspect(id)}
      >
        <AssistantSkillCover id={id} />
        <span className="grid min-w-0">
          <span className="truncate font-medium">{skillName(id, t)}</span>
          <span className="line-clamp-2 text-xs text-fg-secondary">{t(`assistantRuntime.skills.${id}Hint`)}</span>
          <span className="text-2xs text-fg-muted">{t('assistantRuntime.skills.detailAction')}</span>
        </span>
      </Button>
      {kind === 'base' ? (
        <span className="text-2xs text-fg-muted">{t('assistantRuntime.skills.defaultEnabled')}</span>
      ) : (
        <Button
          variant="secondary"
          size="iconSm"
          round
          aria-pressed={selected}
          aria-label={aboutSkill(selected ? 'remove' : 'add', id, t)}
          disabled={locked}
          className="flex-none enabled:aria-pressed:bg-accent enabled:aria-pressed:text-accent-fg"
          iconLeft={selected ? <Check size={15} /> : <Plus size={15} />}
          onClick={() => onChange(toggleAssistantSkill(value, entry))}
        />
      )}
    </li>
  )
}
