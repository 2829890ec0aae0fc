import {
  cleanDialogueSpeakerLabel,
  extractDialogueSpeakerLabels,
  foldDialogue,
  hasSpokenWords,
  isNarrationLabel,
  leadWithTellers,
} from '../../production/voices/dialogue'
import {
  inferScriptSpeechMode,
  resolveScriptSpeechMode,
  type ScriptSpeechMode,
  speechModeHasGeneratedVoice,
} from '../../production/voices/speech-mode'
import { speaksOnly } from '../../prompts/untold-lines'
import { extractDialogueFromVideoPrompt } from '../../prompts/video/video-prompt-layout'
import { toText, toTexts } from '../../record-reading'
import { holdsAssetName, mentionsAssetName, normalizeMentionText } from '../../prompts/mentions/asset-name-search'
import type {
  GeneratedScript,
  GeneratedScriptAsset,
  GeneratedScriptShot,
  GeneratedScriptTimelineSegment,
} from '../../production/generated-script'
import { castOfShot, identifyPersons, isOfSameAge } from '../assets/character-forms'
import { findScriptNarratorCharacter, getScriptAssetCandidates, listAssetNames, narratorLabelKeys } from './mention-candidates'
import { listOwnNames } from './own-names'

export interface SpeakingCharacter {
  /** The character's entity in the world. */
  entityId: string
  name: string
  scriptAssetId: string
}

export interface ScriptSpeakerResolution {
  /** One entry for each entity, in the order in which they speak. */
  speakingCharacters: SpeakingCharacter[]
  /** Labels that name no single character, and characters that no world knows. */
  unresolvedSpeakerLabels: string[]
  narrationLabels: string[]
}

/** Lines of the narrator as a person, who may also be seen. */
const narratorSpeakerLabelKeys: ReadonlySet<string> = new Set([
  ...narratorLabelKeys,
  '内心旁白',
  '内心独白',
  'inner narration',
  'inner monologue',
])

/** Japanese puts no colon between a speaker and the line: "ハル（小声）「行こう」". */
const NAME_BEFORE_QUOTE = /(?<=^|[\n」』])\s*([^\s:;,。「『」』()]{1,40})\s*(?:\([^()]*\)\s*)?(?=[「『])/gu

const SPEECH_VERB = /\s*(?:低声说|说道|说到|说|喊道|喊话|回应|says?)$/iu

/** Who says the lines of one speech text. */
export function resolveScriptDialogueSpeakers(
  script: Pick<GeneratedScript, 'characters'>,
  written: string | undefined,
  speechMode: ScriptSpeechMode = inferScriptSpeechMode(written),
): ScriptSpeakerResolution {
  if (!speechModeHasGeneratedVoice(speechMode)) return { speakingCharacters: [], unresolvedSpeakerLabels: [], narrationLabels: [] }
  const candidates = buildCharacterSpeakerCandidates(script.characters)
  const speech = leadWithTellers(toText(written), (name) => candidates.has(normalizeSpeakerLabel(name)))
  const labels = extractDialogueSpeakerLabels(speech)
  if (labels.length === 0) {
    const names = Array.from(foldDialogue(speech).matchAll(NAME_BEFORE_QUOTE), ([, name = '']) => name)
    const isTold = speechMode === 'narration' && hasSpokenWords(speech) && names.every(isNarrationLabel)
    labels.push(...(isTold ? ['narrator'] : names.filter((name) => candidates.has(normalizeSpeakerLabel(name)))))
  }
  const speakers = new Map<string, SpeakingCharacter>()
  const unresolved = new Set<string>()
  const narration = new Set<string>()
  // Whoever tells the story may be nobody in it. A character who does has the same voice as in the scenes.
  const withoutVoice = speechMode === 'narration' ? narration : unresolved
  for (const label of labels) {
    const key = normalizeSpeakerLabel(label)
    if (key === '') continue
    const teller = isNarrationLabel(key) ? findVoicedNarrator(script.characters, key) : undefined
    if (isNarrationLabel(key) && !teller) {
      narration.add(label)
      continue
    }
    const named = new Set(teller ? [teller] : (candidates.get(key) ?? candidates.get(key.replace(SPEECH_VERB, ''))))
    const narrator = named.size === 0 && narratorSpeakerLabelKeys.has(key) && findScriptNarratorCharacter(script.characters)
    const character = narrator || findMeantLook([...named], speech, script.characters)
    const entityId = character && (character.promotedEntityId ?? character.worldMatch?.entityId)
    if (!character || !entityId) withoutVoice.add(character?.name || label)
    else if (!speakers.has(entityId)) speakers.set(entityId, { entityId, name: character.name, scriptAssetId: character.id })
  }
  return { speakingCharacters: [...speakers.values()], unresolvedSpeakerLabels: [...unresolved], narrationLabels: [...narration] }
}

/** Who speaks in a shot; in a generation unit, in any of its segments. */
export function resolveScriptShotSpeakers(
  written: Pick<GeneratedScript, 'characters'>,
  shot: GeneratedScriptShot,
): ScriptSpeakerResolution {
  const script = castOfShot(written, shot)
  if (!shot.timelineSegments?.length) {
    return resolveScriptDialogueSpeakers(script, shot.dialogueOrNarration, resolveScriptSpeechMode(shot))
  }
  const resolutions = shot.timelineSegments
    .filter(({ dialogueOrNarration, speechMode }) => toText(dialogueOrNarration) !== '' && speechMode !== 'none')
    .map(({ speakerName, dialogueOrNarration, speechMode }) => {
      const speech = toText(speakerName) ? `${speakerName}：${dialogueOrNarration}` : dialogueOrNarration
      return resolveScriptDialogueSpeakers(script, speech, speechMode)
    })
  const speakers = resolutions.flatMap(({ speakingCharacters }) => speakingCharacters)
  return {
    speakingCharacters: [...new Map(speakers.map((speaker) => [speaker.entityId, speaker])).values()],
    unresolvedSpeakerLabels: [...new Set(resolutions.flatMap(({ unresolvedSpeakerLabels }) => unresolvedSpeakerLabels))],
    narrationLabels: [...new Set(resolutions.flatMap(({ narrationLabels }) => narrationLabels))],
  }
}

/** The same for what its video says, which may have been edited since. Only the shot knows who says a line without a speaker. */
export function resolveVideoSpeakers(
  script: Pick<GeneratedScript, 'characters'>,
  shot: GeneratedScriptShot,
  speech: string | undefined,
  speechMode: ScriptSpeechMode,
): ScriptSpeakerResolution {
  const isOwn = toText(speech) === toText(shot.dialogueOrNarration) && speechMode !== 'none'
  const cast = castOfShot(script, shot)
  const stated = isOwn && shot.timelineSegments?.length ? resolveScriptShotSpeakers(script, shot) : undefined
  const resolution = stated ?? resolveScriptDialogueSpeakers(cast, speech, speechMode)
  const given = isOwn ? resolveScriptDialogueSpeakers(cast, readLinesOfUser(shot), speechMode) : resolution
  const isKnown = ({ entityId }: SpeakingCharacter) => resolution.speakingCharacters.some((speaker) => speaker.entityId === entityId)
  const isGivenToOthers =
    given.speakingCharacters.length === resolution.speakingCharacters.length && !given.speakingCharacters.every(isKnown)
  return isGivenToOthers ? given : resolution
}

/** The shot's lines as the user's prompt has them, where they may have another speaker. */
function readLinesOfUser({ finalPrompt, finalPromptSource, finalPromptStatus, dialogueOrNarration }: GeneratedScriptShot) {
  if (finalPromptSource !== 'user' || finalPromptStatus === 'stale') return undefined
  const prompt = toText(finalPrompt).replace(/[@＠]/gu, '')
  return speaksOnly(toText(dialogueOrNarration), prompt) ? extractDialogueFromVideoPrompt(prompt) : undefined
}

/** Those who speak in a shot and have a name in common with somebody else there, such as another look of theirs. */
export function listSpeakersWithSharedName(script: Pick<GeneratedScript, 'characters'>, shot: GeneratedScriptShot): SpeakingCharacter[] {
  const shared = [...buildCharacterSpeakerCandidates(castOfShot(script, shot).characters).values()].filter(
    (named) => new Set(named).size > 1,
  )
  const ids = new Set(shared.flat().map(({ id }) => id))
  return resolveScriptShotSpeakers(script, shot).speakingCharacters.filter(({ scriptAssetId }) => ids.has(scriptAssetId))
}

/** The speakers of the script for whom no character stands ready. */
export function detectMissingSpeakerAssets(script: GeneratedScript): string[] {
  const speeches = script.shots.flatMap((shot) => [
    { speech: shot.dialogueOrNarration, speechMode: resolveScriptSpeechMode(shot) },
    ...(shot.timelineSegments ?? []).map((segment) => ({ speech: segment.dialogueOrNarration, speechMode: segment.speechMode })),
  ])
  const labels = speeches.flatMap(
    ({ speech, speechMode }) => resolveScriptDialogueSpeakers(script, speech, speechMode).unresolvedSpeakerLabels,
  )
  return [...new Set(labels)]
}

/** The script's assets that no shot references, needs or names. */
export function detectOrphanScriptAssets(script: GeneratedScript): GeneratedScriptAsset[] {
  const assets = getScriptAssetCandidates(script)
  if (assets.length === 0) return []
  const referencedIds = new Set(script.shots.flatMap((shot) => shot.referencedAssetIds ?? []))
  const requiredNames = new Set(script.shots.flatMap((shot) => shot.requiredAssetNames ?? []).map((name) => name.trim().toLowerCase()))
  const text = script.shots
    .flatMap((shot) => [...listShotTexts(shot), ...(shot.timelineSegments ?? []).flatMap(listSegmentTexts)])
    .join('\n')
  const mentionText = normalizeMentionText(text)
  return assets.filter((asset) => {
    if (referencedIds.has(asset.id)) return false
    const names = [...listOwnNames(asset), ...toTexts(asset.aliases)].filter(Boolean)
    return !names.some(
      (name) =>
        requiredNames.has(name.toLowerCase()) || mentionsAssetName(mentionText, normalizeMentionText(name)) || holdsAssetName(text, name),
    )
  })
}

/** "Narration" is told by the Narrator, too, unless a script has several of them. */
function findVoicedNarrator(characters: readonly GeneratedScriptAsset[], key: string): GeneratedScriptAsset | undefined {
  const narrators = characters.filter(({ isVoicedNarrator }) => isVoicedNarrator)
  return narrators.find(({ name }) => normalizeSpeakerLabel(name) === key) ?? (narrators.length === 1 ? narrators[0] : undefined)
}

/** The characters that go by a label. */
function buildCharacterSpeakerCandidates(characters: readonly GeneratedScriptAsset[]): Map<string, GeneratedScriptAsset[]> {
  const candidates = new Map<string, GeneratedScriptAsset[]>()
  for (const character of characters) {
    for (const label of listAssetNames(character).map(normalizeSpeakerLabel).filter(Boolean)) {
      candidates.set(label, [...(candidates.get(label) ?? []), character])
    }
  }
  return candidates
}

/**
 * The only character who goes by a label. Of several looks of one person, it is the one that the text names in full, such as "Li (veiled)", or
 * else the one who is just Li. All others have one voice as long as they are of one age.
 */
function findMeantLook(
  named: readonly GeneratedScriptAsset[],
  speech: string | undefined,
  characters: readonly GeneratedScriptAsset[],
): GeneratedScriptAsset | undefined {
  const [first, ...others] = named
  if (!first || others.length === 0) return first
  const personOf = identifyPersons(characters)
  if (others.some(({ id }) => personOf.get(id) !== personOf.get(first.id))) return undefined
  const text = normalizeMentionText(speech)
  const isBare = ({ id, name }: GeneratedScriptAsset) => normalizeMentionText(name) === personOf.get(id)
  const meant = named.find((look) => !isBare(look) && text.includes(normalizeMentionText(look.name))) ?? named.find(isBare)
  return meant ?? (others.every((look) => isOfSameAge(look, first)) ? first : undefined)
}

/** A character's name loses what a label in front of a line loses, or "Li (young)" would never speak. */
function normalizeSpeakerLabel(label: string): string {
  return cleanDialogueSpeakerLabel(normalizeMentionText(label)).replace(/\s+/gu, ' ')
}

function listShotTexts({ visualDescription, dialogueOrNarration, soundEffect, sourceEvidence }: GeneratedScriptShot) {
  return [visualDescription, dialogueOrNarration, soundEffect, ...(sourceEvidence ?? [])].filter(Boolean)
}

function listSegmentTexts(segment: GeneratedScriptTimelineSegment) {
  const { visualDescription, dialogueOrNarration, performance, continuityIn, continuityOut, speakerName, viewpointCharacterName } = segment
  return [visualDescription, dialogueOrNarration, performance, continuityIn, continuityOut, speakerName, viewpointCharacterName].filter(
    Boolean,
  )
}
