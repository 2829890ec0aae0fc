import { Button } from '../../foundation/controls'
import { WithTooltip } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { type DialogTextKey, useDialogText } from '../use-dialog-text'
import { ScriptBatchActionTooltip } from '../videos/script-batch-action-tooltip'
import { describeLimits, type ShotGroupingState } from './shot-grouping-state'

const TOGGLES = {
  review: { off: 'prompts.promptReviewOpen', on: 'prompts.promptReviewClose', hint: 'prompts.promptReviewHint' },
  details: { off: 'prompts.showAdvancedDetails', on: 'prompts.hideAdvancedDetails', hint: 'prompts.advancedDetailsHint' },
} satisfies Record<string, Record<string, DialogTextKey>>

export function ViewToggle({ of, isOn, onChange }: { of: keyof typeof TOGGLES; isOn: boolean; onChange: (isOn: boolean) => void }) {
  const text = useDialogText()
  const { off, on, hint } = TOGGLES[of]
  return (
    <WithTooltip tooltip={text(hint)} side="bottom">
      <Button type="button" variant={isOn ? 'secondary' : 'ghostSecondary'} size="sm" onClick={() => onChange(!isOn)}>
        {text(isOn ? on : off)}
      </Button>
    </WithTooltip>
  )
}

interface GroupShotsButtonProps {
  grouping: ShotGroupingState
  disabled: boolean
  price: string
  /** A prompt is made for a unit as it is now. */
  isComposing: boolean
  onClick: () => void
}

export function GroupShotsButton({ grouping, price, disabled, isComposing, onClick }: GroupShotsButtonProps) {
  const { t } = useI18n()
  const text = useDialogText()
  const isRunning = grouping.status === 'processing'
  const button = (
    <Button type="button" variant="ghostSecondary" size="sm" loading={isRunning} disabled={disabled || isComposing} onClick={onClick}>
      {isRunning
        ? text('prompts.groupShotsRunning')
        : text(grouping.status === 'failed' ? 'prompts.groupShotsRetry' : 'prompts.groupShots') + price}
    </Button>
  )
  if (isComposing) {
    return (
      <ScriptBatchActionTooltip disabled reason={t('canvas.nodeTopBar.disabled.promptCompositionActive')}>
        {button}
      </ScriptBatchActionTooltip>
    )
  }
  return (
    <WithTooltip tooltip={text('prompts.groupShotsHint', describeLimits(grouping, text))} side="bottom">
      {button}
    </WithTooltip>
  )
}

export function CapabilityNote({ grouping }: { grouping: ShotGroupingState }) {
  const text = useDialogText()
  const limits = describeLimits(grouping, text)
  return (
    <WithTooltip tooltip={text('overview.modelCapHint', limits)} side="bottom">
      <span className="text-xs text-fg-muted tabular-nums">{text('overview.modelCapNote', limits)}</span>
    </WithTooltip>
  )
}
