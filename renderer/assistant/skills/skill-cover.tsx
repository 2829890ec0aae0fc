import { useState } from 'react'
import { classNames } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { aboutSkill, type SkillId, skillName } from './skill-entries'

const COVERS = import.meta.glob<string>('./covers/*.jpg', { eager: true, query: '?no-inline', import: 'default' })

export function AssistantSkillCover({ id, expanded = false }: { id: SkillId; expanded?: boolean }) {
  const { t } = useI18n()
  const [hasFailed, setFailed] = useState(false)
  const source = COVERS[`./covers/${id}.jpg`]
  return (
    <span
      className={classNames(
        'grid flex-none place-items-center overflow-hidden rounded-md bg-well',
        expanded ? 'aspect-video w-full' : 'h-16 w-24',
      )}
    >
      {hasFailed || !source ? (
        <span className="p-1 text-center text-2xs text-fg-muted">{skillName(id, t)}</span>
      ) : (
        <img
          src={source}
          alt={expanded ? aboutSkill('coverAlt', id, t) : ''}
          loading={expanded ? 'eager' : 'lazy'}
          decoding="async"
          draggable={false}
          className="size-full min-h-0 object-cover"
          onError={() => setFailed(true)}
        />
      )}
    </span>
  )
}
