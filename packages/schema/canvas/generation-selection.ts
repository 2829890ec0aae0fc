import type { ScriptData } from './node-data'
import type { GenerationMode } from '../generation/media-requests'
import { toText } from '../record-reading'

export interface ScriptGenerationSelection {
  generationMode: GenerationMode
  modelId?: string
}

/** Only what the user chose on the node counts; everything else follows the defaults. */
export function resolveScriptGenerationSelection(data: ScriptData | undefined, defaultMode: GenerationMode): ScriptGenerationSelection {
  const generationMode = (data?.generationModeSelectionSource === 'manual' && data.generationMode) || defaultMode
  const [model, source] =
    generationMode === 'cloud'
      ? [data?.cloudScriptModelId, data?.cloudScriptModelSelectionSource]
      : [data?.localTextModel, data?.localTextModelSelectionSource]
  const modelId = source === 'manual' ? toText(model) : ''
  return { generationMode, ...(modelId && { modelId }) }
}
