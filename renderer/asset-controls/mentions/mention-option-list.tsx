import type { AssetMentionOption } from '#schema/prompts/mentions/asset-mentions'
import { useI18n } from '../../foundation/texts/i18n'
import { AssetMentionThumbnail } from './asset-mention-chip'

export type MentionMenuView = 'list' | 'grid'

interface MentionOptionListProps {
  options: readonly AssetMentionOption[]
  view: MentionMenuView
  activeIndex: number
  onSelect: (option: AssetMentionOption) => void
}

const keepInSight = (element: HTMLElement | null) => element?.scrollIntoView({ block: 'nearest' })

export function MentionOptionList({ options, view, activeIndex, onSelect }: MentionOptionListProps) {
  const { t } = useI18n()
  return (
    <div role="listbox" aria-label={t('canvas.scriptDialog.mentions.label')} data-view={view} className="mention-options">
      {options.map((option, index) => (
        <div
          key={option.id}
          ref={index === activeIndex ? keepInSight : undefined}
          role="option"
          aria-selected={index === activeIndex}
          title={view === 'grid' ? option.label : undefined}
          onClick={() => onSelect(option)}
        >
          <AssetMentionThumbnail option={option} />
          <span className="min-w-0">
            <span className="block truncate">{option.label}</span>
            {view === 'list' && <span className="block truncate text-2xs text-fg-muted">{option.description || option.sourceLabel}</span>}
          </span>
        </div>
      ))}
    </div>
  )
}
