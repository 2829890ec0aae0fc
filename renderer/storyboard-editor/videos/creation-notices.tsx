import { MAX_VIDEO_DURATION_SECONDS } from '#schema/generation/video-models'
import type { ScriptVideoOffer } from '#interface-rules/script-videos/index'
import { Checkbox } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { CreditRechargeButton } from '../../generation-controls'
import { CardNotice } from '../../library/collections/card-notice'
import { ScriptDialogFooter } from '../script-dialog-footer'

const TEXTS = 'canvas.scriptDialog.videoCreation'

/** What stands in the way of a batch, too few credits or shots that are too long, and the way out of each. */
export function CreationNotices({ offer, onSwitchChange }: { offer: ScriptVideoOffer; onSwitchChange: (isOn: boolean) => void }) {
  const { t } = useI18n()
  const { hasInsufficientCredits, seedance25Available, switchesOverCap, overCapShotIds, options } = offer
  const count = overCapShotIds.filter((id) => options.sourceShotIds?.includes(id)).length
  if (!hasInsufficientCredits && count === 0) return null

  const remedy = switchesOverCap ? 'overCapSwitched' : seedance25Available ? 'overCapSwitch' : 'overCapSwitchUnavailable'
  const durationSummary = switchesOverCap ? (`${TEXTS}.overCapSwitched` as const) : 'canvas.scriptDialog.notices.durationRisk'
  const details = [
    ...(hasInsufficientCredits ? [t(`${TEXTS}.insufficientCredits`)] : []),
    ...(count > 0
      ? [interpolateMessage(t(`${TEXTS}.overCapNotice`), { count, cap: MAX_VIDEO_DURATION_SECONDS }), t(`${TEXTS}.${remedy}`)]
      : []),
  ]
  const notice = (
    <CardNotice
      summary={t(hasInsufficientCredits ? 'canvas.scriptDialog.notices.insufficientCredits' : durationSummary)}
      detail={details.join('\n')}
      tone={hasInsufficientCredits ? 'danger' : 'muted'}
    />
  )
  return (
    <>
      {count > 0 && seedance25Available && (
        <label className="flex items-center gap-3 px-3 text-sm">
          <Checkbox checked={switchesOverCap} onCheckedChange={(checked) => onSwitchChange(checked === true)} />
          {t(`${TEXTS}.overCapSwitch`)}
        </label>
      )}
      <div className="flex items-center gap-2">
        <ScriptDialogFooter className="flex-1" notices={notice} />
        {hasInsufficientCredits && <CreditRechargeButton />}
      </div>
    </>
  )
}
