import { Search } from 'lucide-react'
import { useI18n } from '../../foundation/texts/i18n'

export function EmptyStyleResults({ reason }: { reason: 'emptyMyStyles' | 'noResults' }) {
  const { t } = useI18n()
  return (
    <div className="grid flex-1 content-center justify-items-center gap-1 text-center">
      <Search size={24} className="mb-1 text-fg-muted" />
      <p className="font-medium">{t(`worlds.styles.${reason}`)}</p>
      <p className="text-xs text-fg-muted">{t(`worlds.styles.${reason}Hint`)}</p>
    </div>
  )
}
