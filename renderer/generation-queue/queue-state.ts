import type { CloudGenerationAccount } from '#schema/generation/cloud-account'
import { resolveMediaGenerationMode } from '#schema/generation/generation-mode'
import type { MediaRun } from '#schema/canvas/generation-run/index'
import type { GenerationSettings } from '#schema/records/generation-settings'
import type { TextLanguage } from '#schema/text-language'
import type { CanvasEditor } from '../workbench/editor/canvas-editor'
import { createFeatureState } from '../workbench/features/feature-state'

export interface QueueSurroundings {
  /** The settings are known and the workspace folder takes results. Until then nothing is started or given up. */
  canRun: boolean
  settings?: GenerationSettings | undefined
  cloudAccount?: CloudGenerationAccount | undefined
}

export const queueSurroundings = createFeatureState<QueueSurroundings>({ canRun: false })

/** A queued video waits for the cloud's list of models. */
export const needsCloudAccount = createFeatureState(false)

export const insufficientCreditsDialogOpen = createFeatureState(false)

export const isCloudAllowed = (editor: CanvasEditor) => queueSurroundings.get(editor).settings?.cloudGenerationAllowed === true

export const getRunMode = (editor: CanvasEditor, { state }: MediaRun) =>
  resolveMediaGenerationMode(state, editor.get().generationModeDefault, isCloudAllowed(editor))

export const getPromptLocale = (editor: CanvasEditor): TextLanguage => (editor.get().locale === 'zh' ? 'zh' : 'en')
