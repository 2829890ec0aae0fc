import { type GeneratedScript, mapShotTexts } from '../production/generated-script'
import { createId } from './create-id'
import { hashStableValue } from './stable-hash'

/** Of a storyboard that an agent has laid out. */
export interface ReplaceableStoryboard {
  script?: GeneratedScript | undefined
  /** Stands for the texts as the agent left them. */
  agentTextsSignature?: string
  /** The user's storyboard that the agent replaced by another. It stays until the user edits the new one, so that undo finds it later, too. */
  replacedStoryboard?: { id: string; script: GeneratedScript } | undefined
}

/** What laying a storyboard out anew adds to it. Of several in a row the user's own is kept. */
export function keepReplacedStoryboard(before: ReplaceableStoryboard, next: GeneratedScript, isAnother: boolean): ReplaceableStoryboard {
  const isUsers = before.script && !isAsLeftByAgent(before)
  const replaced = isAnother && isUsers ? { id: createId('storyboard'), script: before.script! } : undefined
  return {
    agentTextsSignature: signTexts(next),
    replacedStoryboard: isUsers ? replaced : before.replacedStoryboard,
  }
}

export const isAsLeftByAgent = ({ script, agentTextsSignature }: ReplaceableStoryboard) =>
  script !== undefined && signTexts(script) === agentTextsSignature

const signTexts = ({ shots }: GeneratedScript) =>
  hashStableValue(shots.map((shot) => [shot.id, mapShotTexts((field) => shot[field] || undefined), shot.finalPrompt]))
