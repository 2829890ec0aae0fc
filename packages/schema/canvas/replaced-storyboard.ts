import { type GeneratedScript, mapShotTexts } from '../production/generated-script'
import { createId } from './create-id'
import { hashStableValue } from './stable-hash'

/** Of a storyboard that an agent has laid out. */
export interface ReplaceableStoryboard {
  script?: GeneratedScript | undefined
  /** Stands for the texts as the agent left them. */
  agentTextsSignature?: string
  /** The storyboard with texts of the user's that the agent replaced. It stays until the user edits the new one, so that undo finds it later, too. */
  replacedStoryboard?: { id: string; script: GeneratedScript } | undefined
}

/** What laying a storyboard out anew adds to it. Of several changes in a row the user's own is kept. */
export function keepReplacedStoryboard(before: ReplaceableStoryboard, next: GeneratedScript): ReplaceableStoryboard {
  const { script, agentTextsSignature: known, replacedStoryboard } = before
  const agentTextsSignature = signTexts(next)
  if (!script || isAsLeftByAgent(before)) return { agentTextsSignature, replacedStoryboard }
  // Texts that stay are still the user's when the agent comes back.
  if (signTexts(script) === agentTextsSignature) return { agentTextsSignature: known, replacedStoryboard }
  return { agentTextsSignature, replacedStoryboard: { id: createId('storyboard'), script } }
}

export const isAsLeftByAgent = ({ script, agentTextsSignature }: ReplaceableStoryboard) =>
  script !== undefined && signTexts(script) === agentTextsSignature

const signTexts = ({ shots }: GeneratedScript) =>
  hashStableValue(shots.map((shot) => [shot.id, mapShotTexts((field) => shot[field] || undefined), shot.finalPrompt]))
