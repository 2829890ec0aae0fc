import type { FrameWithUnseen, GeneratedScript, GeneratedScriptAsset, GeneratedScriptShot } from '../../production/generated-script'
import { changeRows, listRowIds, type PlayedCut } from '../../production/shots/editorial-shots'
import { hasSpeakerNote, inferScriptSpeechMode, resolveScriptSpeechMode, resolveSpeechDelivery } from '../../production/voices/speech-mode'
import { normalizeMentionText } from '../../prompts/mentions/asset-name-search'
import { isWithinSeconds } from '../../prompts/timeline/timed-video-prompt'
import { shouldPreserveFinalPrompt } from '../../prompts/writing/final-prompt'
import type { PromptNotShown } from '../../prompts/writing/not-shown'
import { toText } from '../../record-reading'
import { castOfShot, nameInShots } from '../assets/character-forms'
import { isPromptOlderThanShot } from '../prompt-sources/prompt-source'
import { resolveScriptDialogueSpeakers } from './dialogue-speakers'
import { listNamedIds } from './named-assets'
import { readScriptMentions } from './referenced-assets'
import { listUnseenIds } from './unseen-names'

// "Rebecca (hoarse)" is seen, and "Rebecca (from behind the door)" isn't. Neither is she where only her voice comes into the kitchen. Which it
// is has only the model read that words the clip's prompt. Without its reading, she is seen.

/** Who speaks in the cut and may be only heard there. A line of several has one way of being spoken. */
export function findOpenSpeaker(script: GeneratedScript, shot: GeneratedScriptShot, cut: PlayedCut): GeneratedScriptAsset | undefined {
  const isWritten = shouldPreserveFinalPrompt(shot)
  // What changes around a shot leaves its finished clip as it is.
  if (isWritten && !isPromptOlderThanShot(shot)) return undefined
  const { dialogueOrNarration: line } = cut
  const delivery = resolveSpeechDelivery(resolveScriptSpeechMode(cut), line)
  if (delivery !== 'dialogue' && delivery !== 'offscreen_dialogue') return undefined
  // As if all were in the World.
  const cast = castOfShot({ characters: script.characters.map((character) => ({ ...character, promotedEntityId: character.id })) }, shot)
  const { speakingCharacters, unresolvedSpeakerLabels: others } = resolveScriptDialogueSpeakers(cast, line)
  const [speaker, ...further] = speakingCharacters
  if (!speaker || further.length + others.length > 0) return undefined
  // Whoever wrote the storyboard has said of its own pictures whom they show.
  const isOpen = isNamedIn(script, cut, speaker.scriptAssetId)
    ? isWritten || delivery === 'offscreen_dialogue'
    : delivery === 'dialogue' && (isWritten || hasSpeakerNote(line))
  return isOpen ? script.characters.find(({ id }) => id === speaker.scriptAssetId) : undefined
}

function isNamedIn(script: GeneratedScript, cut: PlayedCut, assetId: string): boolean {
  const mentions = readScriptMentions(script)
  const { candidates, subjectOf } = mentions
  const unseenIds = listUnseenIds(mentions, cut)
  const namedIds = listNamedIds(toText(cut.visualDescription), candidates).filter((id) => !unseenIds.includes(id))
  return namedIds.some((id) => subjectOf.get(id) === subjectOf.get(assetId))
}

/** The script and its shot with what the model that words the prompt says of those whom it was asked of. */
export function withAnsweredSpeakers(script: GeneratedScript, shot: GeneratedScriptShot, told: readonly PromptNotShown[]) {
  const answers = told.filter(({ isHeard }) => isHeard)
  if (answers.length === 0) return { script, shot }
  const isOneCut = (shot.timelineSegments?.length ?? 0) < 2
  const heardIn = new Map<string, FrameWithUnseen>()
  const answered = changeRows(shot, (cut) => {
    const speaker = findOpenSpeaker(script, shot, cut)
    const startSeconds = 'startSeconds' in cut ? cut.startSeconds : 0
    const ofCut = answers.filter((answer) => isOneCut || isWithinSeconds(answer.startSeconds, startSeconds))
    if (!speaker || ofCut.length === 0) return cut
    const name = nameInShots(speaker)
    const isHeard = ofCut.some(({ labels }) => labels.some((label) => normalizeMentionText(label) === normalizeMentionText(name)))
    const shotId = 'sourceShotId' in cut ? cut.sourceShotId : listRowIds(cut)[0]!
    if (isHeard && isNamedIn(script, cut, speaker.id))
      heardIn.set(shotId, { shotId, visualDescription: toText(cut.visualDescription), unseenNames: [name] })
    return { ...cut, speechMode: isHeard ? 'offscreen_dialogue' : inferScriptSpeechMode(cut.dialogueOrNarration) }
  })
  const framesWithUnseen = [...(script.framesWithUnseen ?? []), ...heardIn.values()]
  return { script: heardIn.size > 0 ? { ...script, framesWithUnseen } : script, shot: answered }
}
