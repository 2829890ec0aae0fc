import type { GeneratedScript, GeneratedScriptAsset, GeneratedScriptShot } from '../../production/generated-script'
import { changeRows, type PlayedCut } from '../../production/shots/editorial-shots'
import { hasSpeakerNote, resolveScriptSpeechMode, resolveSpeechDelivery } from '../../production/voices/speech-mode'
import { normalizeMentionText } from '../../prompts/mentions/asset-name-search'
import { isWithinSeconds } from '../../prompts/timeline/timed-video-prompt'
import type { PromptNotShown } from '../../prompts/writing/not-shown'
import { toText } from '../../record-reading'
import { castOfShot, nameInShots } from '../assets/character-forms'
import { resolveScriptDialogueSpeakers } from './dialogue-speakers'
import { listNamedIds } from './named-assets'
import { readScriptMentions } from './referenced-assets'

// "Rebecca (hoarse)" is seen, and "Rebecca (from behind the door)" isn't. Where the picture doesn't name her, only the model that words the
// clip's prompt has read which. Without its reading, she is seen.

/** Who may be only heard in the cut. A line of several has one way of being spoken. */
export function findOpenSpeaker(script: GeneratedScript, shot: GeneratedScriptShot, cut: PlayedCut): GeneratedScriptAsset | undefined {
  const { dialogueOrNarration: line } = cut
  if (resolveSpeechDelivery(resolveScriptSpeechMode(cut), line) !== 'dialogue' || !hasSpeakerNote(line)) return undefined
  // As if all were in the World.
  const cast = castOfShot({ characters: script.characters.map((character) => ({ ...character, promotedEntityId: character.id })) }, shot)
  const { speakingCharacters, unresolvedSpeakerLabels: others } = resolveScriptDialogueSpeakers(cast, line)
  const [speaker, ...further] = speakingCharacters
  if (!speaker || further.length + others.length > 0) return undefined
  const { candidates, subjectOf } = readScriptMentions(script)
  const named = listNamedIds(toText(cut.visualDescription), candidates).map((id) => subjectOf.get(id))
  const isNamed = named.includes(subjectOf.get(speaker.scriptAssetId))
  return isNamed ? undefined : script.characters.find(({ id }) => id === speaker.scriptAssetId)
}

/** The shot in which those speak from elsewhere of whom the model says so that words its prompt. */
export function withAnsweredSpeakers(
  script: GeneratedScript,
  shot: GeneratedScriptShot,
  told: readonly PromptNotShown[],
): GeneratedScriptShot {
  const heard = told.filter(({ isHeard }) => isHeard)
  if (heard.length === 0) return shot
  const isOneCut = (shot.timelineSegments?.length ?? 0) < 2
  return changeRows(shot, (cut) => {
    const speaker = findOpenSpeaker(script, shot, cut)
    const answers = heard.filter(
      ({ startSeconds }) => isOneCut || isWithinSeconds(startSeconds, 'startSeconds' in cut ? cut.startSeconds : 0),
    )
    const labels = answers.flatMap((answer) => answer.labels.map(normalizeMentionText))
    return speaker && labels.includes(normalizeMentionText(nameInShots(speaker))) ? { ...cut, speechMode: 'offscreen_dialogue' } : cut
  })
}
