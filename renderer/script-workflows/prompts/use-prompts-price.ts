import type { ScriptData } from '#schema/canvas/node-data'
import { estimateTextCall } from '#schema/generation/run-estimates'
import { arePromptsPaid } from '#interface-rules/script-prompts/index'
import { getUncomposedScriptShots } from '#interface-rules/script-state/index'
import { useTextPrice } from '../../nodes/script/use-text-price'

/** What the name of a button goes on with that composes all prompts that are missing. */
export function usePromptsPrice(data: ScriptData | undefined): string {
  const price = useTextPrice(data, estimateTextCall)
  return price && data?.script && arePromptsPaid(data, getUncomposedScriptShots(data.script)) ? '' : price
}
