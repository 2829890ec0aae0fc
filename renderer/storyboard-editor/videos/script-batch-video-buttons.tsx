import { Clapperboard, ScrollText } from 'lucide-react'
import type { ComponentType, ReactNode } from 'react'
import { Button } from '../../foundation/controls'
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
  /** Why it is disabled. */
  tooltip: string | undefined
  disabled: boolean
  isNextStep?: boolean
  onClick: () => void
}

const ACTIONS = [
  { action: 'create', Icon: ScrollText, label: 'canvas.scriptDialog.footer.createVideoNodesShort' },
  { action: 'generate', Icon: Clapperboard, label: 'canvas.scriptDialog.footer.generateVideosShort' },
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
  return ACTIONS.map(({ action, Icon, label }) => {
    const obstacle = obstacles[action]
    return (
      <BatchButton
        key={action}
        icon={<Icon />}
        label={t(label)}
        tooltip={obstacle && t(obstacle)}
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
    </ScriptBatchActionTooltip>
  )
}
