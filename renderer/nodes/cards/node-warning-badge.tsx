/*
 * Draws a warning triangle whose label serves both as tooltip and as accessible name, and builds
 * on it the badge that tells why a picture is outdated.
 */
import { TriangleAlert } from 'lucide-react'
import { OUTDATED_PICTURES } from '#schema/canvas/world-assets/outdated-pictures'
import { isOneOf } from '#schema/record-reading'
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

export function OutdatedPictureBadge({ reason }: { reason: unknown }) {
  const { t } = useI18n()
  // The reason arrives unchecked from the node's data. Only a listed one may become part of the
  // text key; anything else draws nothing.
  if (!isOneOf(OUTDATED_PICTURES, reason)) return null
  return (
    <div className="node-badges">
      <NodeWarningBadge label={t(`canvas.scriptDialog.assets.${reason}`)} />
    </div>
  )
}
