/*
 * Draws a labelled drop-down that chooses the date the library is sorted by. It keeps no choice of
 * its own: the value comes in, the chosen one goes out through onValueChange, and the display
 * changes once the caller passes the new value back.
 */
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import type { LibrarySortField } from './library-sort'

interface LibrarySortSelectProps {
  value: LibrarySortField
  onValueChange: (value: LibrarySortField) => void
}

export function LibrarySortSelect({ value, onValueChange }: LibrarySortSelectProps) {
  const { t } = useI18n()
  // The select reports its choice more loosely than LibrarySortField allows, so the handler
  // narrows it: 'createdAt' stays, and anything else counts as 'updatedAt'.
  return (
    <div className="flex items-center gap-0.5">
      <span className="whitespace-nowrap text-fg-muted">{t('common.sort.label')}</span>
      <Select variant="plain" value={value} onValueChange={(chosen) => onValueChange(chosen === 'createdAt' ? 'createdAt' : 'updatedAt')}>
        <SelectTrigger aria-label={t('common.sort.label')} className="-mr-2 w-auto min-w-24">
          <SelectValue />
        </SelectTrigger>
        <SelectContent align="end">
          <SelectItem value="updatedAt">{t('common.sort.updatedAt')}</SelectItem>
          <SelectItem value="createdAt">{t('common.sort.createdAt')}</SelectItem>
        </SelectContent>
      </Select>
    </div>
  )
}
