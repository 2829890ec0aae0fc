import type { MissingReference } from '#schema/canvas/generation-inputs/index'
import { useI18n } from '../foundation/texts/i18n'
import { interpolateMessage } from '../foundation/texts/interpolate-message'

/** Told before the user pays for a result without them. */
export function MissingReferences({ missing }: { missing: readonly MissingReference[] }) {
  const { t } = useI18n()
  if (missing.length === 0) return null
  const describe = ({ kind, name }: MissingReference) => interpolateMessage(t(`canvas.references.missingKinds.${kind}`), { name })
  const items = [...new Set(missing.map(describe))].join(t('common.listSeparator'))
  return (
    <p role="status" className="flex-none text-xs text-fg-warn">
      {interpolateMessage(t('canvas.references.missing'), { items })}
    </p>
  )
}
