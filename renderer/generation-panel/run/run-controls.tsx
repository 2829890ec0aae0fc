/*
 * Draws the price and the run button of a generation panel from a `RunAction` that has already
 * been decided, and adds what helps the user past a refusal: a recharge button, a link to the key
 * settings or a note on the price. Pressing the button only calls `onRun`. While a cloud task is
 * awaited, a second small button has it checked at once through `checkCloudTaskNow`, which works
 * on the editor directly and bypasses `onRun`.
 */
import { KeyRound, RefreshCw, Sparkles } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { getTaskRecoveryPhase } from '#schema/canvas/generation-state/index'
import type { ByokCapability } from '#schema/generation/own-key-providers'
import { Button, Spinner } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { ControlTooltip, CreditRechargeButton, GenerationCreditCost } from '../../generation-controls'
import { useOpenProviderSettings } from '../../library/providers/provider-settings-link'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { checkCloudTaskNow, isWaitingForCloudTask } from './queue-run'
import type { RunAction } from './run-action'

interface RunControlsProps {
  node: CanvasWindow
  action: RunAction
  /** Why there is no price yet. */
  priceNote?: ReactNode
  /** What the user has no key for. */
  missingKey: ByokCapability | undefined
  /** The way on from the node is elsewhere. */
  isAside?: boolean
  /**
   * Called only while the action is enabled. Carrying it out is left to the panel.
   */
  onRun: () => void
}

/** The price, and the button that pays it. */
export function RunControls({ node, action, priceNote, missingKey, isAside = false, onRun }: RunControlsProps) {
  const { t } = useI18n()
  const openProviderSettings = useOpenProviderSettings()
  // The values default to an empty object because the tooltip is interpolated even when its text
  // names nothing.
  const { kind, label, tooltip, obstacleValues = {}, disabled, isRunning, isShortOfCredits, estimate, pricedModel } = action
  const phase = getTaskRecoveryPhase(node.data)
  // The sparkles stand for a new run, the arrows for going on with an earlier one.
  const Icon = kind === 'generate' ? Sparkles : RefreshCw
  // The price note and the key button belong to a new run, so they are left out for `save`,
  // `resume` and `enhance`. Hints about missing credits wait until the run is over, because the
  // action can be short of credits while it is running.
  return (
    <>
      {isWaitingForCloudTask(node.data) && <CheckTaskButton node={node} />}
      <span role="status" className="sr-only">
        {phase && t(`canvas.generationTasks.recovery.${phase}`)}
      </span>
      <GenerationCreditCost
        credits={estimate?.credits}
        originalCredits={estimate?.originalCredits}
        model={pricedModel}
        insufficient={isShortOfCredits && !isRunning}
      />
      {kind === 'generate' && priceNote}
      {isShortOfCredits && !isRunning && <CreditRechargeButton />}
      {missingKey && kind === 'generate' && !isRunning && (
        <Button type="button" variant="secondary" onClick={() => openProviderSettings(missingKey)}>
          <KeyRound size={16} />
          {t('canvas.modelQuickAccess.configureProviders')}
        </Button>
      )}
      <ControlTooltip content={interpolateMessage(t(tooltip), obstacleValues)}>
        <Button type="button" variant={isAside ? 'secondary' : 'default'} disabled={disabled} onClick={onRun}>
          {isRunning ? <Spinner /> : <Icon size={16} />}
          {t(label)}
        </Button>
      </ControlTooltip>
    </>
  )
}

/**
 * Has its own state, so a check in progress turns only this button into a spinner and leaves the
 * run button as it is.
 */
function CheckTaskButton({ node }: { node: CanvasWindow }) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const [isChecking, setChecking] = useState(false)
  const label = t('canvas.prompt.checkOriginalTaskNow')
  function check() {
    setChecking(true)
    // `node` is the one drawn at the time of the click. `checkCloudTaskNow` compares its run id
    // with the stored one after waiting, so a run that has since been replaced is not queued
    // again. The button is released however the check ends.
    void checkCloudTaskNow(editor, node).finally(() => setChecking(false))
  }
  return (
    <ControlTooltip content={label}>
      <Button type="button" variant="ghostSecondary" size="icon" aria-label={label} disabled={isChecking} onClick={check}>
        {isChecking ? <Spinner /> : <RefreshCw size={16} />}
      </Button>
    </ControlTooltip>
  )
}
