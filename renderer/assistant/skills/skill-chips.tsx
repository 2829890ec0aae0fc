import { X } from 'lucide-react'
import { Button, classNames } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { aboutSkill, assistantSkillEntries, type SkillId, type SkillSelectionProps, skillName, toggleAssistantSkill } from './skill-entries'

export function AssistantSkillChips({ value, locked, onChange, onInspect }: SkillSelectionProps & { onInspect: (id: SkillId) => void }) {
  const { t } = useI18n()
  const chosen = assistantSkillEntries(value, { styles: value.style ? [value.style] : [], modules: value.modules })
  return (
    <ul aria-label={t('assistantRuntime.skills.selectedSkills')} className="flex max-h-20 flex-wrap gap-1 overflow-y-auto text-2xs">
      {chosen.map((entry) => (
        <li
          key={entry.id}
          className={classNames(
            'flex h-6 max-w-56 items-stretch rounded-full',
            entry.kind === 'base' ? 'bg-card3 text-fg-secondary' : 'bg-brand-light text-accent',
          )}
        >
          <Button
            type="button"
            variant="none"
            className="truncate rounded-full px-2.5 -outline-offset-2 not-last:pr-0.5 hover:text-fg"
            onClick={() => onInspect(entry.id)}
          >
            {skillName(entry.id, t)}
          </Button>
          {entry.kind !== 'base' && !locked && (
            <Button
              type="button"
              variant="none"
              aria-label={aboutSkill('remove', entry.id, t)}
              className="grid w-6 flex-none place-items-center rounded-full -outline-offset-2 hover:bg-fill-active"
              iconLeft={<X size={12} />}
              onClick={() => onChange(toggleAssistantSkill(value, entry))}
            />
          )}
        </li>
      ))}
    </ul>
  )
}
