import type { FrameWithUnseen, GeneratedScript, GeneratedScriptAsset, GeneratedScriptShot } from '../../production/generated-script'
import type { PlayedCut } from '../../production/shots/editorial-shots'
import { normalizeMentionText } from '../../prompts/mentions/asset-name-search'
import { isWithinSeconds } from '../../prompts/timeline/timed-video-prompt'
import { shouldPreserveFinalPrompt } from '../../prompts/writing/final-prompt'
import type { PromptNotShown } from '../../prompts/writing/not-shown'
import { toText } from '../../record-reading'
import { nameInShots } from '../assets/character-forms'
import { listPlayedRows } from '../assets/looks-of-scene'
import { isPromptOlderThanShot } from '../prompt-sources/prompt-source'
import { resolveRequiredAssetIds } from './mention-candidates'
import { listIdsNamedBeside, readScriptMentions } from './referenced-assets'

// "A toy train" has the name of the train that the story is about, and shows another one. Which it is has only the model read that words the
// clip's prompt. Without its reading, it is the story's.

/** The things that only the rewritten words of the cut name, which may mean others. */
export function listOpenThings(script: GeneratedScript, shot: GeneratedScriptShot, cut: PlayedCut): GeneratedScriptAsset[] {
  // What changes around a shot leaves its finished clip as it is.
  const isSettled = shouldPreserveFinalPrompt(shot) && !isPromptOlderThanShot(shot)
  // A writer who marks names means those that are marked.
  if (isSettled || cut.plannedPicture === undefined || /[@＠]/u.test(toText(cut.visualDescription))) return []
  const mentions = readScriptMentions(script)
  const neededIds = resolveRequiredAssetIds(shot.requiredAssetNames, mentions.candidates, mentions.narratorId)
  const ids = listIdsNamedBeside(mentions, cut, shot).filter((id) => !neededIds.includes(id))
  return script.props.filter(({ id }) => ids.includes(id))
}

/** The script with what the model that words the prompt says of them: whatever else they are stays so for as long as the cut tells of it. */
export function withAnsweredThings(script: GeneratedScript, shot: GeneratedScriptShot, told: readonly PromptNotShown[]): GeneratedScript {
  const rows = told.some(({ namesakes }) => namesakes) ? listPlayedRows({ shots: [shot] }) : []
  const frames = rows.flatMap(({ id: shotId, cut }): FrameWithUnseen[] => {
    const startSeconds = 'startSeconds' in cut ? cut.startSeconds : 0
    const ofCut = told.filter((one) => rows.length < 2 || isWithinSeconds(one.startSeconds, startSeconds))
    const labels = ofCut.flatMap(({ namesakes = [] }) => namesakes.map(normalizeMentionText))
    const unseenNames = listOpenThings(script, shot, cut)
      .map(nameInShots)
      .filter((name) => labels.includes(normalizeMentionText(name)))
    return unseenNames.length > 0 ? [{ shotId, visualDescription: toText(cut.visualDescription), unseenNames }] : []
  })
  return frames.length > 0 ? { ...script, framesWithUnseen: [...(script.framesWithUnseen ?? []), ...frames] } : script
}
