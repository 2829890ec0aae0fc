/*
 * Lets the user switch a node between cloud and own-key generation, and stores the result on the
 * node.
 */
import type { MediaGenerationState } from '#schema/canvas/node-data'
import type { GenerationMode } from '#schema/generation/media-requests'
import { useI18n } from '../foundation/texts/i18n'
import { GenerationModeSwitch } from '../generation-controls'
import { useCanvasEditor } from '../workbench/editor/editor-context'
import type { GenerationAccess } from './use-generation-access'

interface ModeControlProps {
  windowId: string
  mode: GenerationMode
  access: GenerationAccess
  disabled: boolean
}

export function ModeControl({ windowId, mode, access, disabled }: ModeControlProps) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  function updateGenerationMode(generationMode: GenerationMode) {
    // A refused switch to the cloud leaves the node untouched, and as the mode shown comes from
    // the props, the switch stays where it was.
    if (generationMode === 'cloud' && !access.requireCloud()) return
    // Marked as manual so that it can be told from a mode nobody picked.
    editor.updateWindowData(windowId, { generationMode, generationModeSelectionSource: 'manual' } satisfies MediaGenerationState)
  }
  const tooltip = disabled ? t('canvas.prompt.disabled.generating') : undefined
  return <GenerationModeSwitch adaptiveWidth mode={mode} disabled={disabled} tooltip={tooltip} onModeChange={updateGenerationMode} />
}
