/*
 * Lets the user choose how the number of shots in a script is planned, by a button that shows the
 * current count and a popover with the mode and its number fields. It keeps no state of its own:
 * the values come from data, a plan is computed from them, and edits go out as patches that return
 * as new data. The same plan feeds the button, the preview and the first values of a newly chosen
 * mode.
 */
import { ListVideo } from 'lucide-react'
import { useMemo } from 'react'
import type { ScriptData } from '#schema/canvas/node-data'
import { resolveScriptShotPlan } from '#schema/scripts/shots/shot-plan'
import { Button, Field, LiveNumberInput } from '../../foundation/controls'
import { Popover, PopoverContent, PopoverTrigger } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { ControlTooltip } from '../../generation-controls'
import { OptionSelect } from './option-select'
import { createPlanningModePatch, formatCountSummary, formatDurationSummary } from './shot-planning'

/**
 * The order here is the order in the menu, and each entry also ends a text key under
 * canvas.prompt.shotPlanning.modes.
 */
const MODES = ['auto', 'duration', 'range', 'fixed'] as const
/**
 * Joins each count field of the data to the key of its label, and so limits what countField can
 * edit.
 */
const COUNT_LABELS = { minimumShotCount: 'minimumShots', maximumShotCount: 'maximumShots', targetShotCount: 'targetShots' } as const

interface ScriptShotPlanningControlProps {
  data: ScriptData
  /**
   * Entries with no text are left out before the rest are joined with line breaks. The joined text
   * is remembered by the identity of this array, so a caller that passes a new array on each
   * render has it joined again each time.
   */
  sourceRefs: readonly { text?: string | undefined }[]
  disabled: boolean
  /**
   * A number field sends just its own key, so the caller has to merge the patch into the data and
   * not replace it.
   */
  onUpdateData: (patch: ScriptData) => void
}

/** How many shots a script is to have. It previews the plan that the written script is held to. */
export function ScriptShotPlanningControl({ data, sourceRefs, disabled, onUpdateData }: ScriptShotPlanningControlProps) {
  const { t } = useI18n()
  // Empty data is therefore planned as 'auto', with no limits set.
  const {
    shotPlanningMode: mode = 'auto',
    targetDurationSeconds = null,
    minimumShotCount = null,
    maximumShotCount = null,
    targetShotCount = null,
  } = data
  // Measuring a whole novel is too slow for every key that is typed into the prompt.
  const sourceText = useMemo(() => sourceRefs.flatMap(({ text }) => text || []).join('\n'), [sourceRefs])
  // Depends on the single values and not on data, so a change to another field of the script
  // doesn't measure the source again.
  const plan = useMemo(
    () =>
      resolveScriptShotPlan({
        sourceText,
        shotPlanningMode: mode,
        targetDurationSeconds,
        minimumShotCount,
        maximumShotCount,
        targetShotCount,
      }),
    [sourceText, mode, targetDurationSeconds, minimumShotCount, maximumShotCount, targetShotCount],
  )
  // Used for the button's text and its label as well as the preview, so they can't disagree.
  const count = formatCountSummary(plan, t)
  // Rounds to whole shots, 7.6 to 8, and passes null on, so that a cleared field clears the stored
  // value.
  const countField = (field: keyof typeof COUNT_LABELS) => (
    <PlanningNumberField
      label={t(`canvas.prompt.shotPlanning.${COUNT_LABELS[field]}`)}
      value={data[field] ?? null}
      limits={{ min: 1, max: 500, step: 1 }}
      onChange={(shots) => onUpdateData({ [field]: shots && Math.round(shots) })}
    />
  )
  // Each mode shows only the fields it needs. The running time is edited in minutes but stored in
  // whole seconds, so 1.25 is kept as 75 and shown as 75 / 60. When the plan's source is
  // 'source_scale', the preview uses a fixed text in place of a count and a duration.
  return (
    <Popover switchGroup="select">
      <ControlTooltip content={t(disabled ? 'canvas.prompt.disabled.generating' : 'canvas.prompt.shotPlanning.description')}>
        <PopoverTrigger asChild>
          <Button
            type="button"
            variant="ghost"
            aria-label={`${t('canvas.prompt.shotPlanning.title')}: ${count}`}
            disabled={disabled}
            iconLeft={<ListVideo size={16} />}
            className="px-2"
          >
            {count}
          </Button>
        </PopoverTrigger>
      </ControlTooltip>
      <PopoverContent
        side="top"
        align="start"
        collisionPadding={12}
        aria-label={t('canvas.prompt.shotPlanning.title')}
        className="grid w-80 grid-cols-1 gap-3"
      >
        <div>
          <h2 className="font-semibold">{t('canvas.prompt.shotPlanning.title')}</h2>
          <p className="mt-1 text-xs text-fg-muted">{t('canvas.prompt.shotPlanning.description')}</p>
        </div>
        <Field label={t('canvas.prompt.shotPlanning.mode')}>
          <OptionSelect
            label={t('canvas.prompt.shotPlanning.mode')}
            value={mode}
            options={MODES.map((value) => ({ value, label: t(`canvas.prompt.shotPlanning.modes.${value}`) }))}
            onChange={(next) => onUpdateData(createPlanningModePatch(data, plan, next))}
          />
        </Field>
        {mode === 'duration' && (
          <PlanningNumberField
            label={t('canvas.prompt.shotPlanning.targetMinutes')}
            value={targetDurationSeconds && targetDurationSeconds / 60}
            limits={{ min: 0.25, max: 120, step: 0.25 }}
            onChange={(minutes) => onUpdateData({ targetDurationSeconds: minutes && Math.round(minutes * 60) })}
          />
        )}
        {mode === 'range' && (
          <div className="grid grid-cols-2 gap-2">
            {countField('minimumShotCount')}
            {countField('maximumShotCount')}
          </div>
        )}
        {mode === 'fixed' && countField('targetShotCount')}
        <p role="status" className="rounded-md bg-well px-3 py-2 text-xs text-fg-secondary">
          {plan.source === 'source_scale'
            ? t('canvas.prompt.shotPlanning.previewAuto')
            : interpolateMessage(t('canvas.prompt.shotPlanning.preview'), { count, duration: formatDurationSummary(plan, t) })}
        </p>
      </PopoverContent>
    </Popover>
  )
}

interface PlanningNumberFieldProps {
  label: string
  /**
   * Null stands for an empty field.
   */
  value: number | null
  /** They guide the stepping only. */
  limits: { min: number; max: number; step: number }
  /**
   * Gets null when there is no number, as the undefined of the input is converted, so callers have
   * one empty value to deal with.
   */
  onChange: (value: number | null) => void
}

function PlanningNumberField({ label, value, limits, onChange }: PlanningNumberFieldProps) {
  return (
    <Field label={label}>
      <LiveNumberInput {...limits} value={value} onNumber={(next) => onChange(next ?? null)} />
    </Field>
  )
}
