/*
 * Lets the user set the spending limits and the follow-up mode for the assistant, and shows how
 * far the current run has got. The draft belongs to the parent: each edit sends up a whole new
 * draft, including one that is out of range, which is then marked as invalid here. The limits come
 * from the draft, whereas the run's usage and the context size are read from the conversation.
 * Which optional rows appear is settled when the limits mount, so that a row doesn't vanish under
 * the user's hands.
 */
import { Gauge } from 'lucide-react'
import { type ComponentProps, useState } from 'react'
import { ASSISTANT_BUDGET_RANGES, type AssistantBudget, MAX_REPAIR_PASSES } from '#schema/records/assistant-budget'
import {
  Button,
  classNames,
  Field,
  LiveNumberInput,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
} from '../../foundation/controls'
import { FloatingPanel, FloatingPanelContent, FloatingPanelTrigger } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { toIntlLocale } from '../../foundation/texts/locale'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { useConversation } from '../dock/assistant-queries'
import { PANEL_MARKS } from '../dock/dock-state'
import { FOLLOW_UP_MODES, isValidLimit, LIMIT_FIELDS, type ProductionDraft, validProductionDraft } from './production-draft'

/**
 * The caller knows the model and the agent, so it decides what can be paid for, repaired or
 * counted; the controls just adapt to it.
 */
interface ProductionControlsProps {
  value: ProductionDraft
  /**
   * Called on each edit with a complete draft, which may be invalid. Whoever sends the request has
   * to check it.
   */
  onChange: (draft: ProductionDraft) => void
  disabled: boolean
  /**
   * When false, `repair` can't be picked from the list. A draft that is already in that mode keeps
   * it and still shows its number of repairs.
   */
  canRepair: boolean
  /** For the assistant's model, or for what it generates. */
  paysCredits: boolean
  /** A local agent, whose tokens the studio can't see. */
  external: boolean
}

/** What the next request may spend. */
export function AssistantProductionControls(props: ProductionControlsProps) {
  // The trigger turns red for an invalid draft, so the mistake is visible while the panel is
  // closed.
  const { t } = useI18n()
  const label = t('assistantRuntime.production.settings')
  return (
    <FloatingPanel disabled={props.disabled}>
      <FloatingPanelTrigger asChild>
        <Button
          type="button"
          variant="ghostSecondary"
          size="sm"
          aria-label={label}
          disabled={props.disabled}
          iconLeft={<Gauge size={15} />}
          className={classNames(!validProductionDraft(props.value) && 'text-fg-danger')}
        >
          {t('assistantRuntime.production.settingsShort')}
        </Button>
      </FloatingPanelTrigger>
      <FloatingPanelContent
        {...PANEL_MARKS}
        side="top"
        align="start"
        collisionPadding={16}
        aria-label={label}
        className="grid max-h-(--radix-popover-content-available-height) w-80 gap-3 overflow-y-auto"
      >
        <Limits {...props} />
      </FloatingPanelContent>
    </FloatingPanel>
  )
}

/**
 * The contents of the panel. Each handler spreads the current draft and replaces one part, so the
 * other settings survive an edit.
 */
function Limits({ value, onChange, canRepair, paysCredits, external }: ProductionControlsProps) {
  const { t } = useI18n()
  const { limits } = value
  // A limit that is still sent stays in sight, also while it is being emptied or mended.
  const [showsCredits] = useState(paysCredits || limits.cloudCredits !== undefined)
  // Token limits are hidden for a local agent unless the stored one is invalid, as the user
  // couldn't mend it otherwise. Being state without a setter, the answer from mounting stays: once
  // the number is valid again, the row remains until the panel is mounted anew.
  const [showsTokens] = useState(!external || !isValidLimit(limits, 'totalTokens'))
  // Gathers what a row needs for one limit: its range, label, amount and whether it is out of
  // bounds. The field's name is also the end of its text key.
  const fieldOf = (field: keyof AssistantBudget) => ({
    ...ASSISTANT_BUDGET_RANGES[field],
    label: t(`assistantRuntime.production.${field}`),
    amount: limits[field],
    error: !isValidLimit(limits, field),
  })
  // The limits without the credits key. Emptying the credits field means no cap, and this removes
  // the key altogether, where spreading an undefined amount would leave it present.
  const { cloudCredits: _cap, ...uncapped } = limits
  // Emptied fields differ by kind. A required limit becomes 0, and typed fractions are rounded, so
  // 12.6 is stored as 13. The credits cap is removed and isn't rounded. The number of repairs
  // falls back to 1 and is held between 1 and `MAX_REPAIR_PASSES`, so 0 becomes 1; the limits are
  // not clamped but marked as errors.
  return (
    <>
      <p className="text-xs text-fg-secondary">{t('assistantRuntime.production.scope')}</p>
      <div className="grid gap-1.5">
        {LIMIT_FIELDS.filter((field) => showsTokens || field !== 'totalTokens').map((field) => (
          <AmountRow
            key={field}
            {...fieldOf(field)}
            onAmount={(amount = 0) => onChange({ ...value, limits: { ...limits, [field]: Math.round(amount) } })}
          />
        ))}
        {showsCredits && (
          <AmountRow
            {...fieldOf('cloudCredits')}
            placeholder={t('assistantRuntime.production.unset')}
            onAmount={(cloudCredits) => onChange({ ...value, limits: cloudCredits === undefined ? uncapped : { ...limits, cloudCredits } })}
          />
        )}
      </div>
      {!validProductionDraft(value) && (
        <p role="alert" className="text-xs text-fg-danger">
          {t('assistantRuntime.production.invalid')}
        </p>
      )}
      <Field label={t('assistantRuntime.production.followUp')}>
        <Select value={value.mode} onValueChange={(mode) => onChange({ ...value, mode: mode as ProductionDraft['mode'] })}>
          <SelectTrigger>
            <SelectValue />
          </SelectTrigger>
          <SelectContent {...PANEL_MARKS}>
            {FOLLOW_UP_MODES.map((mode) => (
              <SelectItem key={mode} value={mode} disabled={mode === 'repair' && !canRepair}>
                {t(`assistantRuntime.production.${mode}`)}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
      </Field>
      {value.mode === 'repair' && (
        <AmountRow
          label={t('assistantRuntime.production.repairs')}
          min={1}
          max={MAX_REPAIR_PASSES}
          amount={value.repairs}
          onAmount={(amount = 1) => onChange({ ...value, repairs: Math.min(Math.max(Math.round(amount), 1), MAX_REPAIR_PASSES) })}
        />
      )}
      <p className="text-2xs text-fg-muted">{t(`assistantRuntime.production.${external ? 'externalUsage' : 'knownUsage'}`)}</p>
      <p className="text-2xs text-fg-muted">{t('assistantRuntime.production.repairScope')}</p>
      <RunLines />
    </>
  )
}

/**
 * Takes the range and state props from the number input itself, so they can be passed through with
 * matching types.
 */
interface AmountRowProps extends Pick<ComponentProps<typeof LiveNumberInput>, 'min' | 'max' | 'error' | 'disabled' | 'placeholder'> {
  label: string
  /**
   * Undefined shows an empty field, as for a credits cap that isn't set.
   */
  amount: number | undefined
  /** Without an amount when the field was emptied. */
  onAmount: (amount: number | undefined) => void
}

/**
 * The wrapping `label` names the input without an id, and a click on the text focuses it. The
 * remaining props go to the input unchanged.
 */
function AmountRow({ label, amount, onAmount, ...input }: AmountRowProps) {
  return (
    <label className="grid grid-cols-[1fr_7rem] items-center gap-3 text-xs">
      {label}
      <LiveNumberInput size="sm" {...input} className="tabular-nums" value={amount} onNumber={onAmount} />
    </label>
  )
}

/**
 * Shows the run and the context apart, since either can be there without the other.
 */
function RunLines() {
  const { t, locale } = useI18n()
  // Two narrow selectors instead of the whole state; both give undefined while there is no
  // conversation.
  const run = useConversation((state) => state?.run)
  const context = useConversation((state) => state?.contextMetrics)
  // Rounds to whole thousands, since part of the numbers are estimates: 12480 becomes 12,000 in
  // English and 1500 becomes 2,000. The lower bound of 1 shows 300 as 1,000 and not as 0.
  const inThousands = (tokens: number) => (Math.max(1, Math.round(tokens / 1000)) * 1000).toLocaleString(toIntlLocale(locale))
  // Without either, the border above the lines would stand over nothing. For the context, the
  // measured number of input tokens goes before the estimate as soon as there is one.
  if (!run && !context) return null
  return (
    <div className="grid gap-1 border-t border-border pt-3 text-xs text-fg-secondary tabular-nums">
      {run && (
        <>
          <p className="font-medium text-fg">{t(`assistantRuntime.production.status.${run.status}`)}</p>
          <p>
            {interpolateMessage(t('assistantRuntime.production.usage'), {
              text: run.usage.textCalls,
              textLimit: run.limits.textCalls,
              media: run.usage.mediaGenerations,
              mediaLimit: run.limits.mediaGenerations,
            })}
          </p>
        </>
      )}
      {context && (
        <p>
          {interpolateMessage(t('assistantRuntime.production.context'), {
            tokens: inThousands(context.actualInputTokens ?? context.estimatedTokens),
            budget: inThousands(context.inputBudget),
          })}
        </p>
      )}
    </div>
  )
}
