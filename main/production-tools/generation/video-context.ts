import { listScriptNames, nameAsWritten } from '#schema/canvas/generation-inputs/written-names'
import { isSceneAssetCompatibleWithLocation } from '#schema/canvas/scene-location'
import type { VideoGenerationRequest, VideoReference } from '#schema/generation/media-requests'
import { mapShotTexts } from '#schema/production/generated-script'
import { setFields } from '#schema/production/set-fields'
import type { ShotRecord } from '#schema/production/shots/shot'
import type { WorldShotReference } from '#schema/production/shots/shot-reference-assembly'
import { resolveWorldStyleProfile } from '#schema/production/styles/world-style-resolution'
import { mentionsAssetName, normalizeMentionText } from '#schema/prompts/mentions/asset-name-search'
import type { VideoPromptContext } from '#schema/prompts/video/video-prompt-context'
import { isOneOf, type JsonRecord, readString, toList, toText } from '#schema/record-reading'
import { type CharacterRecord, WORLD_ASSET_KINDS } from '#schema/records/world'
import { splitFormName } from '#schema/scripts/assets/character-forms'
import type { LocalStore } from '../../store'
import { findMentions, listProjectWindows, resolveMcpVideoEntities, toWorldReference, unique } from './request-entities'
import { chooseStyle, normalizeShotPolicy } from './shot-policy'

const SPEAKER_LABEL = /(?:^|[\s。！？!?；;“”‘’"'])[^：:\n\r]{1,80}[：:]/

export function buildVideoPromptContextFromShot(
  { prompt, camera, dialogue, emotion }: ShotRecord,
  storyTitle: string | undefined,
): VideoPromptContext {
  return setFields({
    storyTitle,
    ...mapShotTexts((field) => readString(camera.params, field)),
    visualDescription: prompt,
    shotSize: readString(camera, 'shotType'),
    dialogueOrNarration: dialogue ?? undefined,
    cameraMotion: readString(camera, 'movement'),
    emotionChange: emotion ?? undefined,
  })
}

/** What the shot and its World's style say, under what the agent said itself. Nothing when none of them says anything. */
export function resolveMcpVideoPromptContext(
  store: LocalStore,
  source: JsonRecord,
  explicit?: VideoPromptContext,
): VideoPromptContext | undefined {
  const { shot, episode, worldBundle } = resolveMcpVideoEntities(store, source)
  const { styleProfileId, styleOverride } = chooseStyle(normalizeShotPolicy(shot, worldBundle), readString(source, 'styleProfileId'))
  const style = worldBundle && (styleOverride ?? resolveWorldStyleProfile(worldBundle.world.style, styleProfileId).profile)
  const context = {
    ...(shot && buildVideoPromptContextFromShot(shot, episode?.title)),
    ...setFields({
      stylePrompt: readString(style, 'stylePrompt', 'prompt'),
      styleNegativePrompt: readString(style, 'negativePrompt', 'styleNegativePrompt'),
    }),
    ...explicit,
  }
  return Object.values(context).some((value) => toText(value) || toList(value).length > 0) ? context : undefined
}

/** Sheets, voices, scene, props and style of the World, for those whom the dialogue, the prompt and the shot name. */
export function resolveMcpVideoReferenceMedia(
  store: LocalStore,
  prompt: string,
  source: JsonRecord,
  { speechEnabled, dialogueOrNarration }: { speechEnabled: boolean; dialogueOrNarration?: string },
): VideoReference[] {
  const { shot, project, worldBundle: bundle } = resolveMcpVideoEntities(store, source)
  if (!bundle) return []
  const policy = normalizeShotPolicy(shot, bundle)
  const windows = listProjectWindows(store, project)
  const mentioned = findMentions(prompt, bundle, listScriptNames(windows))
  const dialogue = dialogueOrNarration ?? shot?.dialogue ?? ''
  const speakerIds = speechEnabled ? resolveMcpDialogueSpeakerCharacterIds(dialogue, bundle.characters) : []
  const characterIds = unique([...speakerIds, ...mentioned('character').map(({ entityId }) => entityId), ...policy.characterIds])
  const [scene] = mentioned('scene')
  const fitsLocation = scene && isSceneAssetCompatibleWithLocation(readString(shot?.referencePolicy, 'sceneLocation'), scene.entityName)
  const { references } = store.production.assembleShotReferences({
    worldId: bundle.world.id,
    shotId: readString(source, 'shotId') ?? 'mcp_video_prompt',
    characterIds,
    speakingCharacterIds: speechEnabled ? resolveMcpSpeakingCharacterIds(characterIds, speakerIds, dialogue) : [],
    sceneId: fitsLocation ? scene.entityId : policy.sceneId,
    propIds: unique([...mentioned('prop').map(({ entityId }) => entityId), ...policy.propIds]),
    motionBoardBlobHash: policy.motionBoardBlobHash ?? null,
    ...chooseStyle(policy, readString(source, 'styleProfileId')),
    maxReferences: 50,
    requireMotionBoard: false,
  })
  const name = nameAsWritten(prompt, windows)
  return references
    .filter(({ blobHash }) => blobHash)
    .map((reference) => {
      const { worldEntityId: _entity, ...named } = name({ ...toReferenceMedia(reference), worldEntityId: reference.entityId })
      return named
    })
}

/** What the picture of an asset may be called. Others, such as the last frame of a shot, stand beside the World's. */
const ASSET_ROLES: readonly unknown[] = [undefined, 'reference', ...WORLD_ASSET_KINDS]

/**
 * The World's references and those that come with an order. A picture of a person in another look takes the place of their sheet, and its name
 * in the prompt, which can't name two pictures of one person. The same for places and things.
 */
export function joinReferences(
  ofWorld: readonly VideoReference[],
  { prompt, referenceImages, referenceMedia = [] }: Pick<VideoGenerationRequest, 'prompt' | 'referenceImages' | 'referenceMedia'>,
): Pick<VideoGenerationRequest, 'referenceImages' | 'referenceMedia'> {
  const sheets = ofWorld.filter(({ mediaKind, referenceRole }) => mediaKind === 'image' && isOneOf(WORLD_ASSET_KINDS, referenceRole))
  const replaced = new Set<VideoReference>()
  const takePlace = <Reference extends VideoReference>(reference: Reference): Reference => {
    const name = toText(reference.mentionText || reference.referenceName || reference.label).replace(/^[@＠]/u, '')
    const isOfAsset = (reference.mediaKind ?? 'image') === 'image' && ASSET_ROLES.includes(reference.referenceRole)
    const sheet = name && isOfAsset ? sheets.find((other) => showsSame(other, name)) : undefined
    if (!sheet) return reference
    replaced.add(sheet)
    return { ...reference, mentionText: mentionsAssetName(prompt, name) ? `@${name}` : sheet.mentionText }
  }
  const [images, media] = [referenceImages?.map(takePlace), referenceMedia.map(takePlace)]
  return { referenceImages: images, referenceMedia: [...ofWorld.filter((reference) => !replaced.has(reference)), ...media] }
}

/** "Ann·in red" is Ann, too, but a room isn't its house. */
function showsSame({ referenceRole, referenceName = '' }: VideoReference, name: string): boolean {
  const subjectOf = (written: string) =>
    normalizeMentionText((referenceRole === 'character' ? splitFormName(written)?.person : undefined) ?? written)
  return subjectOf(referenceName) === subjectOf(name)
}

/** Those whose whole name stands before a colon, perhaps with how they speak, in the order in which they first speak. */
function resolveMcpDialogueSpeakerCharacterIds(dialogue: string, characters: readonly CharacterRecord[]): string[] {
  const labels = characters.flatMap(({ id, name }) => {
    const literal = name.trim().replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
    // "Ann" is not the speaker of "MaryAnn:". Chinese and Japanese names follow other words without a blank.
    const pattern = new RegExp(`(?<![A-Za-z0-9])${literal}(?=\\s*(?:[(（][^)）]{0,80}[)）])?\\s*[：:])`, 'gi')
    return literal ? [...dialogue.matchAll(pattern)].map(({ index, 0: text }) => ({ id, start: index, end: index + text.length })) : []
  })
  const whole = labels.filter((label) => !labels.some((other) => other.end === label.end && other.start < label.start))
  return unique(whole.toSorted((first, second) => first.start - second.start).map(({ id }) => id))
}

function resolveMcpSpeakingCharacterIds(selected: string[], labelled: string[], dialogue: string): string[] {
  if (labelled.length > 0) return labelled
  // When somebody unknown is named as speaking, only a lone character can be meant.
  return SPEAKER_LABEL.test(dialogue) && selected.length !== 1 ? [] : selected
}

function toReferenceMedia(reference: WorldShotReference): VideoReference {
  const { kind, entityName, voiceProfileName, voiceGender, continuityBoundary, performanceSummary } = reference
  const isVoice = kind === 'voice_profile'
  return setFields({
    ...toWorldReference(reference),
    mediaKind: isVoice ? 'audio' : 'image',
    speakerName: isVoice ? entityName : undefined,
    ...{ voiceProfileName, voiceGender, continuityBoundary, performanceSummary },
  })
}
