import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { toGeneratedScriptVideoPromptContext } from '#schema/canvas/generation-inputs/index'
import { asNode, type CanvasNode, type ImageGenerationData, type VideoGenerationData } from '#schema/canvas/node-data'
import { resolveScriptLinkedVideoPrompt } from '#schema/canvas/script-linked-prompt'
import { findScriptShot, readGuideBoardBinding } from '#schema/canvas/script-shots'
import { resolveGeneratedScriptShotDirectorPlan } from '#schema/production/director-plan'
import type { GeneratedScript, GeneratedScriptShot } from '#schema/production/generated-script'
import { getGeneratedScriptShotVisiblePrompt } from '#schema/prompts/writing/script-shot-prompt'
import { resolveScriptShotSpeakers } from '#schema/scripts/mentions/dialogue-speakers'
import { resolveScriptVideoDurationSettings } from '#schema/canvas/script-videos/video-settings'
import { createShotIdentitySignature } from './shot-identities'

export interface ScriptChange {
  scriptWindowId: string
  previousScript: GeneratedScript | undefined
  nextScript: GeneratedScript
}

export interface ShotNodeTitles {
  formatVideoTitle: (shotIndex: number) => string
  formatGuideBoardTitle: (shotIndex: number) => string
}

/** Points a script's videos and guide boards at the shots that continue theirs. Orphans are marked, and keep what they hold. */
export function reconcileScriptShotDependentWindows(windows: readonly CanvasWindow[], change: ScriptChange, titles: ShotNodeTitles) {
  const visiblePrompts = change.nextScript.shots.map(getGeneratedScriptShotVisiblePrompt)
  return windows.map((window): CanvasWindow => {
    const link = readShotLink(window, change.scriptWindowId)
    if (!link) return window
    const shot = findSuccessor(link, change)
    if (!shot) return link.isMissing ? window : { ...window, data: { ...window.data, [link.missingField]: true } }
    const video = asNode(window, 'video-generation')
    if (!video) return rebindGuideBoard(window, change.scriptWindowId, shot, titles.formatGuideBoardTitle(shot.index))
    return { ...window, title: titles.formatVideoTitle(shot.index), data: rebindVideo(video, change, shot, visiblePrompts) }
  })
}

function readShotLink({ type, data }: CanvasWindow, scriptWindowId: string) {
  const isVideo = type === 'video-generation'
  const binding = isVideo
    ? { scriptWindowId: data.sourceScriptWindowId, shotId: data.sourceScriptShotId, shotIndex: data.sourceScriptShotIndex }
    : type === 'image-generation' && readGuideBoardBinding(data)
  if (!binding || binding.scriptWindowId !== scriptWindowId) return undefined
  const missingField = isVideo ? 'sourceScriptShotMissing' : 'storyboardGuideSourceMissing'
  return { ...binding, missingField, isMissing: data[missingField] === true }
}

/** The number counts only for a node whose id was never one of the script's. */
function findSuccessor({ shotId, shotIndex, isMissing }: NonNullable<ReturnType<typeof readShotLink>>, change: ScriptChange) {
  const wasKnown = isMissing || change.previousScript?.shots.some(({ id }) => id === shotId)
  return findScriptShot(change.nextScript, shotId, wasKnown ? undefined : shotIndex)
}

function rebindVideo({ data }: CanvasNode<'video-generation'>, change: ScriptChange, shot: GeneratedScriptShot, visiblePrompts: string[]) {
  const { nextScript: script, previousScript } = change
  const link: VideoGenerationData = {
    shotId: shot.productionShotId ?? data.shotId,
    sourceScriptShotId: shot.id,
    sourceScriptShotIndex: shot.index,
    sourceScriptShotMissing: undefined,
  }
  // What the user or a run has put in stays while the shot is the same.
  const previous = previousScript?.shots.find(({ id }) => id === data.sourceScriptShotId)
  if (previous && createShotIdentitySignature(previous) === createShotIdentitySignature(shot)) return { ...data, ...link }

  const position = script.shots.indexOf(shot)
  const durations = resolveScriptVideoDurationSettings(data, data.generationMode ?? 'local_byok', shot.durationSeconds)
  const speakers = resolveScriptShotSpeakers(script, shot)
  return {
    ...data,
    ...link,
    ...resolveScriptLinkedVideoPrompt({
      currentPrompt: data.prompt ?? '',
      sourceScriptPrompt: visiblePrompts[position] ?? '',
      siblingScriptPrompts: visiblePrompts.toSpliced(position, 1),
      promptSource: data.promptSource,
    }),
    promptContext: { ...data.promptContext, ...toGeneratedScriptVideoPromptContext(script, shot) },
    videoDurationSeconds: durations.videoDurationSeconds,
    cloudDurationSeconds: durations.cloudDurationSeconds,
    editorialDurationSeconds: shot.editorialDurationSeconds,
    generationContract: shot.generationContract,
    frameGenerationMode: resolveGeneratedScriptShotDirectorPlan(shot).generationMode,
    speakingCharacterIds: speakers.speakingCharacters.map(({ entityId }) => entityId),
    unresolvedSpeakerLabels: speakers.unresolvedSpeakerLabels,
  }
}

function rebindGuideBoard(window: CanvasWindow, scriptWindowId: string, shot: GeneratedScriptShot, title: string): CanvasWindow {
  const { storyboardGuideBinding, targetAsset } = asNode(window, 'image-generation')?.data ?? {}
  const patch: ImageGenerationData = {
    storyboardGuideSourceMissing: undefined,
    storyboardGuideBinding: { ...storyboardGuideBinding, sourceShotId: shot.id, sourceShotIndex: shot.index },
    storyboardGuideSelection: { scriptWindowId, shotId: shot.id },
    ...(targetAsset && { targetAsset: { ...targetAsset, name: title } }),
  }
  return { ...window, title, data: { ...window.data, ...patch } }
}
