import { Clapperboard, ScrollText } from 'lucide-react'
import type { ComponentType, ReactNode } from 'react'
import { Button } from '../../foundation/controls'
import { WithTooltip } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { NodeBarButton } from '../../generation-controls'
import { requestScriptVideoCreation } from '../../script-workflows/videos/video-creation'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { BatchCancelButton } from '../batch-cancel-button'
import { ScriptBatchActionTooltip } from './script-batch-action-tooltip'
import { useBatchVideoState } from './use-batch-video-state'

interface BatchButtonProps {
  icon: ReactNode
  label: string
  /** What it does, or why it can't. */
  tooltip: string
  disabled: boolean
  isNextStep?: boolean
  onClick: () => void
}

const ACTIONS = [
  { action: 'create', Icon: ScrollText, name: 'createVideoNodes' },
  { action: 'generate', Icon: Clapperboard, name: 'generateVideos' },
] as const

/** For the header of the script dialog. `isNextStep` tells that nothing else is left to prepare. */
export const ScriptBatchVideoButtons = ({ windowId, isNextStep }: { windowId: string; isNextStep: boolean }) => (
  <ScriptBatchVideoActions windowId={windowId} BatchButton={HeaderButton} nextStep={isNextStep ? 'generate' : undefined} />
)

/** For the bar above a script node. */
export const ScriptVideosBar = ({ windowId }: { windowId: string }) => (
  <ScriptBatchVideoActions windowId={windowId} BatchButton={NodeBarButton} />
)

interface ScriptBatchVideoActionsProps {
  windowId: string
  BatchButton: ComponentType<BatchButtonProps>
  nextStep?: 'generate' | undefined
}

function ScriptBatchVideoActions({ windowId, BatchButton, nextStep }: ScriptBatchVideoActionsProps) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const { isGenerating, obstacles } = useBatchVideoState(windowId)
  if (isGenerating) return <BatchCancelButton className="mx-2" windowId={windowId} batch="videos" />
  return ACTIONS.map(({ action, Icon, name }) => {
    const obstacle = obstacles[action]
    return (
      <BatchButton
        key={action}
        icon={<Icon />}
        label={t(`canvas.scriptDialog.footer.${name}Short`)}
        tooltip={t(obstacle ?? `canvas.scriptDialog.footer.${name}Help`)}
        disabled={obstacle !== undefined}
        {...(action === nextStep && !obstacle && { isNextStep: true })}
        onClick={() => void requestScriptVideoCreation(editor, windowId, { autoGenerate: action === 'generate' })}
      />
    )
  })
}

function HeaderButton({ icon, label, tooltip, disabled, isNextStep, onClick }: BatchButtonProps) {
  return (
    <ScriptBatchActionTooltip disabled={disabled} reason={tooltip}>
      <WithTooltip tooltip={!disabled && tooltip} side="bottom">
        <Button
          type="button"
          variant={isNextStep ? 'default' : 'secondary'}
          iconLeft={icon}
          aria-label={label}
          disabled={disabled}
          onClick={onClick}
        >
          <span className="max-xl:sr-only">{label}</span>
        </Button>
      </WithTooltip>
    </ScriptBatchActionTooltip>
  )
}
