import { X } from 'lucide-react'
import { Badge, Button } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { ControlTooltip } from '../../generation-controls'

/** Something that a generation draws on, besides its references. */
export interface ContextItem {
  id: string
  label: string
  detail?: string
  onRemove?: (() => void) | undefined
}

function GenerationContextCapsule({ item, disabled = false }: { item: ContextItem; disabled?: boolean }) {
  const { t } = useI18n()
  const { label, detail, onRemove } = item
  const badge = (
    <Badge className="max-w-64 select-none" {...(detail && { tabIndex: 0, role: 'note', 'aria-label': `${label}。${detail}` })}>
      <span className="truncate">{label}</span>
    </Badge>
  )
  return (
    <span className="inline-flex flex-none items-center">
      {detail ? (
        <ControlTooltip side="top" className="cursor-help" content={<span className="whitespace-pre-line">{detail}</span>}>
          {badge}
        </ControlTooltip>
      ) : (
        badge
      )}
      {onRemove && (
        <ControlTooltip side="top" content={t(disabled ? 'canvas.prompt.disabled.generating' : 'canvas.references.remove')}>
          <Button variant="ghostSecondary" size="iconSm" aria-label={t('canvas.references.remove')} disabled={disabled} onClick={onRemove}>
            <X size={12} />
          </Button>
        </ControlTooltip>
      )}
    </span>
  )
}

export function GenerationContextStrip({ items, disabled = false }: { items: readonly ContextItem[]; disabled?: boolean }) {
  const { t } = useI18n()
  if (items.length === 0) return null
  return (
    <div className="flex items-center gap-2 overflow-x-auto [contain:inline-size] [scrollbar-width:thin]">
      <span className="flex-none text-xs text-fg-muted">{t('canvas.prompt.context.source')}</span>
      {items.map((item) => (
        <GenerationContextCapsule key={item.id} item={item} disabled={disabled} />
      ))}
    </div>
  )
}

export function DirectorStagePromptConstraint() {
  const { t } = useI18n()
  const label = t('canvas.prompt.directorStageConstraint.short')
  return (
    <GenerationContextCapsule item={{ id: 'director-stage-preview', label, detail: t('canvas.prompt.directorStageConstraint.full') }} />
  )
}
