/*
 * Turns a script order into the price text that is appended to a button's label. The node's data
 * and the editor's default give the mode and model, the cloud account gives the models on offer,
 * and the caller's estimate gives the credits.
 */
import type { CloudScriptModel } from '#schema/generation/cloud-account'
import { resolveCloudScriptModel } from '#schema/generation/cloud-model-choice'
import { indexWindows } from '#schema/canvas/canvas-index'
import { asNode, type ScriptData } from '#schema/canvas/node-data'
import { estimateScriptRun, type RunEstimate } from '#schema/generation/run-estimates'
import { resolveScriptGenerationSelection } from '#schema/canvas/generation-selection'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { useCloudGenerationAccountQuery, useGenerationSettingsQuery } from '../../generation-controls'
import { useEditorState } from '../../workbench/editor/editor-context'
import { useWrittenScript } from './use-written-script'

/** What the name of a button goes on with that asks the text model for a script. Empty where the user's credits don't pay for it. */
export function useTextPrice(data: ScriptData | undefined, estimate: (model: CloudScriptModel) => RunEstimate | undefined): string {
  const { t } = useI18n()
  const defaultMode = useEditorState((state) => state.generationModeDefault)
  const { generationMode, modelId } = resolveScriptGenerationSelection(data, defaultMode)
  const isCloud = generationMode === 'cloud'
  // Asked only in cloud mode; in other modes no model is resolved and the price stays empty.
  const account = useCloudGenerationAccountQuery({ enabled: isCloud }).data
  const preferred = useGenerationSettingsQuery().data?.cloudModelDefaults.text
  // The model chosen on the node comes before the default from the settings.
  const model = isCloud ? resolveCloudScriptModel(account?.scriptModels, modelId ?? preferred) : undefined
  const { credits } = (model && estimate(model)) ?? {}
  // No model, no estimate and an estimate of 0 credits all end in an empty string, so callers can
  // append the result without a check.
  return credits ? interpolateMessage(t('worlds.assetDialog.refine.credits'), { credits }) : ''
}

/** The same for a node's whole script. */
export function useScriptPrice(windowId: string | undefined): string {
  // The last part turns an empty window id, which && would pass on as a string, into undefined.
  const data =
    useEditorState(({ document }) => windowId && asNode(indexWindows(document.windows).get(windowId), 'script')?.data) || undefined
  const isWritten = useWrittenScript(windowId)
  // Whether the script is already written goes into the estimate, so the price can change once
  // that answer arrives.
  return useTextPrice(data, (model) => estimateScriptRun(model, isWritten))
}
