import type { MediaGenerationState } from '#schema/canvas/node-data'
import { useI18n } from '../../foundation/texts/i18n'

/** Tells why the settings of an earlier version can't simply be run again. */
export function RestoredHistoryNote({ data, isModelGone }: { data: MediaGenerationState; isModelGone: boolean }) {
  const { t } = useI18n()
  if (!isModelGone && !data.restoredHistory?.incomplete) return null
  return (
    <p role="status" className="flex-none text-xs text-fg-warn">
      {t(isModelGone ? 'mediaHistoryRestore.unavailable' : 'mediaHistoryRestore.incomplete')}
    </p>
  )
}
