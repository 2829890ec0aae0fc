/*
 * Shows one skill in full and lets the user change the selection from there. What is shown comes
 * from the entry, while changes are made to value and handed up whole through onChange, so this
 * component keeps no selection of its own. The style part and the footer both depend on the kind
 * of the entry. On mounting, the heading takes the focus, which is why a different skill needs a
 * new mount.
 */
import { useEffect, useRef } from 'react'
import { ASSISTANT_STYLE_INTENSITIES } from '#schema/records/assistant-skills'
import { Button, classNames } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { AssistantSkillCover } from './skill-cover'
import { type AssistantSkillEntry, type SkillSelectionProps, skillName, toggleAssistantSkill } from './skill-entries'

/**
 * The footer looks up its note by the kind of the entry, so a further kind needs a line here. The
 * const assertion keeps the three words as literal types instead of plain strings.
 */
const FOOTER_NOTES = { base: 'defaultSelection', style: 'singleStyle', module: 'multipleModules' } as const

/** Key it by its skill. */
export function AssistantSkillDetail({ entry, value, locked, onChange }: SkillSelectionProps & { entry: AssistantSkillEntry }) {
  const { t } = useI18n()
  // The flag selected tells whether this very skill is chosen, whereas value.intensity belongs to
  // whichever style is chosen. An unselected style therefore gets disabled intensity buttons and
  // the hint to add it first.
  const { id, kind, category, selected } = entry
  const heading = useRef<HTMLHeadingElement>(null)
  // Runs once per mount because the dependency list is empty. The heading has tabIndex -1, so a
  // script can focus it although the Tab key passes it by, and preventScroll leaves the scroll
  // position alone.
  useEffect(() => heading.current?.focus({ preventScroll: true }), [])
  // Just one style can be active. With 'monumental-suspense' chosen, the button for
  // 'urban-subjective-memory' says replace, while a module always says add. The footer asks for
  // selected first, so the active style itself offers removal.
  const adding = kind === 'style' && value.style ? 'replaceStyle' : 'addDetail'
  return (
    <>
      <section aria-label={t('assistantRuntime.skills.detail')} className="min-h-0 flex-1 space-y-4 overflow-y-auto px-4 pb-4">
        <AssistantSkillCover id={id} expanded />
        <div>
          <p className="text-2xs text-fg-muted">{t(`assistantRuntime.skills.categories.${category}`)}</p>
          <h4 ref={heading} tabIndex={-1} className="text-lg font-semibold outline-none">
            {skillName(id, t)}
          </h4>
          <p className="text-fg-secondary">{t(`assistantRuntime.skills.${id}Hint`)}</p>
        </div>
        <div>
          <h5 className="mb-1 font-medium">{t('assistantRuntime.skills.outcome')}</h5>
          <p className="leading-relaxed whitespace-pre-line text-fg-secondary">{t(`assistantRuntime.skills.outcomes.${id}`)}</p>
        </div>
        {kind === 'style' && (
          <div className="space-y-1.5">
            <h5 className="font-medium">{t('assistantRuntime.skills.intensity')}</h5>
            <div role="group" aria-label={t('assistantRuntime.skills.intensity')} className="flex gap-1">
              {ASSISTANT_STYLE_INTENSITIES.map((intensity) => (
                <Button
                  key={intensity}
                  variant="secondary"
                  size="sm"
                  aria-pressed={intensity === value.intensity}
                  disabled={locked || !selected}
                  className={classNames(selected && intensity === value.intensity && 'bg-accent text-accent-fg')}
                  onClick={() => onChange({ ...value, intensity })}
                >
                  {t(`assistantRuntime.skills.${intensity}`)}
                </Button>
              ))}
            </div>
            <p className="text-xs text-fg-secondary">
              {t(`assistantRuntime.skills.${selected ? (`${value.intensity}Hint` as const) : 'addBeforeIntensity'}`)}
            </p>
          </div>
        )}
        <p className="text-xs text-fg-muted">{t('assistantRuntime.skills.detailScope')}</p>
      </section>
      <footer className="flex items-center justify-between gap-3 border-t border-border px-4 py-2.5">
        <p className="text-xs text-fg-muted">{t(`assistantRuntime.skills.${FOOTER_NOTES[kind]}`)}</p>
        <Button
          variant={selected ? 'secondary' : 'default'}
          disabled={locked || kind === 'base'}
          onClick={() => onChange(toggleAssistantSkill(value, entry))}
        >
          {t(`assistantRuntime.skills.${kind === 'base' ? 'defaultEnabled' : selected ? 'removeDetail' : adding}`)}
        </Button>
      </footer>
    </>
  )
}
