import { TriangleAlert } from 'lucide-react'
import { WithTooltip } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import './node-cards.css'

export function NodeWarningBadge({ label }: { label: string }) {
  return (
    <WithTooltip tooltip={label} side="top">
      <span role="status" aria-label={label} className="node-badge" data-tone="warning">
        <TriangleAlert size={18} />
      </span>
    </WithTooltip>
  )
}

/** The picture was made in a style that its world no longer has. */
export function WorldAssetStyleStaleBadge() {
  const { t } = useI18n()
  return (
    <div className="node-badges">
      <NodeWarningBadge label={t('canvas.scriptDialog.assets.staleStyle')} />
    </div>
  )
}
