import type { VideoReference } from '#schema/generation/media-requests'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'

/** Told before the user pays: whom and what the model gets only a description of. */
export function LeftOutNote({ leftOut, modelLabel: model }: { leftOut: readonly VideoReference[]; modelLabel: string }) {
  const { t } = useI18n()
  if (leftOut.length === 0) return null
  const describe = ({ mediaKind, speakerName, referenceName = '' }: VideoReference) =>
    mediaKind === 'audio'
      ? interpolateMessage(t('canvas.references.missingKinds.voice'), { name: speakerName ?? referenceName })
      : referenceName
  const items = leftOut.map(describe).join(t('common.listSeparator'))
  return (
    <p role="status" className="flex-none text-xs text-fg-warn">
      {interpolateMessage(t('canvas.references.leftOut'), { model, items })}
    </p>
  )
}
