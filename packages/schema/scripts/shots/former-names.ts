import type { GeneratedScript, GeneratedScriptShot } from '../../production/generated-script'
import { getScriptAssetCandidates, listMentionableNames } from '../mentions/mention-candidates'
import { findFormerNames } from './renamed-asset-search'

/** Whether the text has the name, or the same word: a single character is both. `names` are those of all assets. */
export const saysName = (text: string, name: string, names: readonly string[]): boolean =>
  findFormerNames(text, new Map([[name, name]]), [name, ...names]).length > 0

/** The clips with the asset that still say its former name of a single character, which is renamed only where it is surely a name. */
export function listShotsWithFormerName(script: GeneratedScript, assetId: string, former: string): GeneratedScriptShot[] {
  const names = getScriptAssetCandidates(script).flatMap(listMentionableNames)
  return script.shots.filter(({ referencedAssetIds, visualDescription, timelineSegments = [], dialogueOrNarration, finalPrompt }) => {
    const texts = [visualDescription, ...timelineSegments.map((segment) => segment.visualDescription), dialogueOrNarration, finalPrompt]
    return referencedAssetIds.includes(assetId) && texts.some((text) => text && saysName(text, former, names))
  })
}
