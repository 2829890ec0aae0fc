import type { ScriptData } from '#schema/canvas/node-data'
import { estimateTextCall } from '#schema/generation/run-estimates'
import type { GeneratedScriptShot } from '#schema/production/generated-script'
import { arePromptsPaid } from '#interface-rules/script-prompts/index'
import { listShotsToCompose } from '#interface-rules/script-videos/index'
import { useTextPrice } from '../../nodes/script/use-text-price'
import { useEditorState } from '../../workbench/editor/editor-context'

/** The shots whose prompts are missing. */
export const useShotsToCompose = (windowId: string): GeneratedScriptShot[] =>
  useEditorState(({ document, activeWorld: world }) => listShotsToCompose({ document, world }, windowId))

/** What the name of a button goes on with that composes the prompts of these shots. */
export function usePromptsPrice(data: ScriptData | undefined, shots: readonly GeneratedScriptShot[]): string {
  const price = useTextPrice(data, estimateTextCall)
  return price && data && arePromptsPaid(data, shots) ? '' : price
}
