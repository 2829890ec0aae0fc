import type { VideoGenerationData } from '#schema/canvas/node-data'
import { findScriptShot } from '#schema/canvas/script-shots'
import { stableStringify } from '#schema/canvas/stable-hash'
import { fingerprint } from '#schema/fingerprint'
import { resolveGeneratedScriptDirectorBible } from '#schema/production/director-bible'
import { resolveGeneratedScriptShotDirectorPlan } from '#schema/production/director-plan'
import { type GeneratedScript, type GeneratedScriptShot, mapShotTexts, type ShotTextField } from '#schema/production/generated-script'
import { withoutReviewRequests } from '#schema/production/shots/shot-link-fallback'
import { findGeneratedScriptShotLinks } from '#schema/production/shots/shot-links'
import { cleanPromptText } from '#schema/prompts/prompt-text'
import { toText } from '#schema/record-reading'

/** Another value puts every stored board out of date. */
const STORYBOARD_GUIDE_BOARD_PROMPT_VERSION = 'guide-board-2'
const EARLIER_PROMPT_VERSION = 'guide-board-1'

export interface GuideBoardShotSource {
  scriptWindowId: string
  shotId: string
  shotIndex?: number | undefined
}

export interface GuideBoardSignatureSource {
  script: GeneratedScript
  shotId: string
}

/** What a video node says of its shot, which may differ from the script by now. */
export type GuideBoardVideoState = {
  prompt: string
  durationSeconds: number | undefined
  referenceNames: readonly string[]
} & { [Field in Exclude<ShotTextField, 'visualDescription'>]?: unknown }

/** Null for a video that wasn't made from a shot. */
export function resolveStoryboardGuideBoardVideoSource(data: VideoGenerationData): GuideBoardShotSource | null {
  const [scriptWindowId, shotId, index = 0] = [
    toText(data.sourceScriptWindowId),
    toText(data.sourceScriptShotId),
    data.sourceScriptShotIndex,
  ]
  return scriptWindowId && shotId ? { scriptWindowId, shotId, ...(Number.isInteger(index) && index > 0 && { shotIndex: index }) } : null
}

export function resolveStoryboardGuideBoardShot(script: GeneratedScript, shotId: string): GeneratedScriptShot {
  const shot = findScriptShot(script, shotId, undefined)
  if (!shot) throw new Error(`Storyboard shot ${shotId} was not found.`)
  return shot
}

/** The script with one shot as its video has it, and without that shot's plan and links, which the video may contradict. */
export function createStoryboardGuideBoardVideoScript(
  script: GeneratedScript,
  shotId: string,
  video: GuideBoardVideoState,
): GeneratedScript {
  const shot = resolveStoryboardGuideBoardShot(script, shotId)
  const names = [...new Set(video.referenceNames)].filter(Boolean)
  const { durationSeconds = 0 } = video
  const variant: GeneratedScriptShot = {
    ...shot,
    ...mapShotTexts((field) => (field !== 'visualDescription' && toText(video[field])) || undefined),
    durationSeconds: durationSeconds > 0 ? durationSeconds : shot.durationSeconds,
    visualDescription: cleanPromptText(video.prompt) || shot.visualDescription,
    shotSize: toText(video.shotSize) || shot.shotSize,
    lightingMood: toText(video.lightingMood) || shot.lightingMood,
    cameraMotion: toText(video.cameraMotion) || shot.cameraMotion,
    requiredAssetNames: names.length > 0 ? names : shot.requiredAssetNames,
    referencedAssetIds: [],
    ...{ mentionRefs: undefined, finalPromptMentionRefs: undefined, directorPlan: undefined, generationContract: undefined },
  }
  return {
    ...script,
    shots: script.shots.map((other) => (other === shot ? variant : other)),
    shotLinks: script.shotLinks?.filter(({ fromShotId, toShotId }) => fromShotId !== shotId && toShotId !== shotId),
  }
}

/** Changes with what a board's prompt tells. Its references don't count: who checks it later doesn't know them. */
export function createStoryboardGuideBoardSourceSignature({ script, shotId }: GuideBoardSignatureSource): string {
  const shot = resolveStoryboardGuideBoardShot(script, shotId)
  const plan = resolveGeneratedScriptShotDirectorPlan(shot)
  const { incoming, outgoing } = findGeneratedScriptShotLinks(script, shotId)
  const [handedOver, handedOn] = [incoming, outgoing].map((link) => link && withoutReviewRequests(link).actionBridge)
  const { durationSeconds, visualDescription, shotSize, cameraMotion, requiredAssetNames } = shot
  const { cameraAngle, composition, blocking, propContinuity, openingFrame, actionProgression, closingFrame } = plan
  return sign(STORYBOARD_GUIDE_BOARD_PROMPT_VERSION, {
    ...{ durationSeconds, visualDescription, shotSize, cameraMotion, requiredAssetNames },
    ...{ cameraAngle, composition, blocking, propContinuity, openingFrame, actionProgression, closingFrame },
    ...{ handedOver, handedOn, arc: toText(shot.emotionChange) || plan.dramaticPurpose },
    pacingPlan: resolveGeneratedScriptDirectorBible(script).pacingPlan,
  })
}

/** As boards of earlier versions were signed, with texts of the neighbouring shots that no board shows. */
export function createEarlierGuideBoardSourceSignature({ script, shotId }: GuideBoardSignatureSource): string {
  const shot = resolveStoryboardGuideBoardShot(script, shotId)
  const { id, index, durationSeconds, visualDescription, shotSize, lightingMood, cameraMotion, emotionChange } = shot
  const { incoming, outgoing } = findGeneratedScriptShotLinks(script, shotId)
  return sign(EARLIER_PROMPT_VERSION, {
    version: EARLIER_PROMPT_VERSION,
    directorBible: resolveGeneratedScriptDirectorBible(script),
    shot: {
      ...{ id, index, durationSeconds, visualDescription, shotSize, lightingMood, cameraMotion, emotionChange },
      dialogueOrNarration: shot.dialogueOrNarration,
      requiredAssetNames: shot.requiredAssetNames,
      directorPlan: shot.directorPlan,
      incomingLink: incoming,
      outgoingLink: outgoing,
    },
  })
}

const sign = (version: string, source: object) => `${version}:${fingerprint(stableStringify(source))}`
