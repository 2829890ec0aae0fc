import { useEffect, useState } from 'react'
import { Spinner } from '../foundation/controls'
import { useI18n } from '../foundation/texts/i18n'
import { AppearLate } from '../library/appear-late'

/** When a long wait needs an explanation. */
const SLOW_AFTER_MS = 5000

/** Lies over the canvas while it is being read, which may be edited already. */
export function CanvasOpening() {
  const { t } = useI18n()
  const [isSlow, setSlow] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setSlow(true), SLOW_AFTER_MS)
    return () => clearTimeout(timer)
  }, [])
  return (
    <AppearLate>
      <div
        role="status"
        className="appear-late pointer-events-none absolute inset-0 grid place-content-center justify-items-center gap-2 p-8 text-center"
      >
        <Spinner size={24} className="mb-2 text-fg-secondary" />
        <p className="text-lg font-semibold">{t('canvasDocument.opening')}</p>
        {isSlow && <p className="text-fg-secondary">{t('canvasDocument.openingLarge')}</p>}
      </div>
    </AppearLate>
  )
}
