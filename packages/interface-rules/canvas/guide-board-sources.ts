import { cutText, numberOr, toText } from '#schema/record-reading'
import type { GeneratedScript } from '#schema/production/generated-script'
import { tellShot } from '#schema/production/shots/tell-shot'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { once } from '#schema/canvas/canvas-index'
import { readNodeUploads } from '#schema/canvas/generation-inputs/index'
import type { VideoGenerationData } from '#schema/canvas/node-data'
import { normalizeReferencePolicy } from '#schema/production/reference-policy'
import { mapGeneratedScripts, unlessScriptIsDamaged } from '#schema/canvas/script-shots'
import { hashStableValue } from '#schema/canvas/stable-hash'

/** A script whose shots a storyboard guide board can be drawn from. */
export interface GuideBoardSource {
  scriptWindowId: string
  scriptTitle: string
  shots: GuideBoardShot[]
}

export interface GuideBoardShot {
  id: string
  index: number
  durationSeconds: number
  label: string
  /** Changes when a board drawn from the shot is out of date. */
  sourceSignature: string
  /** The same for boards that were drawn by an earlier version. */
  earlierSourceSignature?: string
  /** The videos made from the shot, if any. */
  videoSources?: GuideBoardVideo[]
}

export interface GuideBoardVideo {
  windowId: string
  title: string
  durationSeconds: number
  label: string
  /** Changes when a board drawn from the video is out of date. */
  sourceSignature: string
}

/** A changed script is another record, so what is known of a record holds as long as it lives. */
export type GuideBoardShotCache = WeakMap<GeneratedScript, readonly GuideBoardShot[]>

export type SignGuideBoardSource = (source: {
  script: GeneratedScript
  shotId: string
}) => Pick<GuideBoardShot, 'sourceSignature' | 'earlierSourceSignature'>

const LABEL_LENGTH = 60

export function buildCanvasGuideBoardSources(
  windows: readonly CanvasWindow[],
  cache: GuideBoardShotCache,
  signSource: SignGuideBoardSource,
): GuideBoardSource[] {
  const shotsByScript = new Map<string, readonly GuideBoardShot[]>()
  for (const [scriptWindowId, script] of mapGeneratedScripts(windows)) {
    const shots = cache.get(script) ?? unlessScriptIsDamaged([], () => listShots(script, signSource))
    cache.set(script, shots)
    if (shots.length > 0) shotsByScript.set(scriptWindowId, shots)
  }
  const videos = new Map<GuideBoardShot, GuideBoardVideo[]>()
  for (const window of windows) {
    for (const shot of findVideoShots(window, shotsByScript)) videos.set(shot, [...(videos.get(shot) ?? []), describeVideo(window, shot)])
  }
  return windows.flatMap(({ id, title }) => {
    const shots = shotsByScript.get(id)
    if (!shots) return []
    const withVideos = shots.map((shot) => (videos.has(shot) ? { ...shot, videoSources: videos.get(shot)! } : shot))
    return [{ scriptWindowId: id, scriptTitle: title, shots: withVideos }]
  })
}

function listShots(script: GeneratedScript, signSource: SignGuideBoardSource): GuideBoardShot[] {
  return script.shots.map((shot) => ({
    id: shot.id,
    index: shot.index,
    durationSeconds: shot.durationSeconds,
    label: compactGuideBoardShotLabel(tellShot(shot)),
    ...signSource({ script, shotId: shot.id }),
  }))
}

/** By their id; by their number only when no shot has the id any more, because numbers move on. */
function findVideoShots({ type, data }: CanvasWindow, shotsByScript: ReadonlyMap<string, readonly GuideBoardShot[]>): GuideBoardShot[] {
  if (type !== 'video-generation' || data.sourceScriptShotMissing) return []
  const shots = shotsByScript.get(toText(data.sourceScriptWindowId)) ?? []
  const sameShot = shots.filter(({ id }) => id === data.sourceScriptShotId)
  return sameShot.length > 0 ? sameShot : shots.filter(({ index }) => index === data.sourceScriptShotIndex)
}

function describeVideo({ id, title, data }: CanvasWindow, shot: GuideBoardShot): GuideBoardVideo {
  return {
    windowId: id,
    title,
    durationSeconds: numberOr(data.videoDurationSeconds, shot.durationSeconds),
    label: compactGuideBoardShotLabel(data.prompt),
    sourceSignature: signGuideBoardVideo(data),
  }
}

/** Boards of earlier versions have another, which changed with more than what they show. */
export const VIDEO_SOURCE_VERSION = 'video-2:'

/** What a board is drawn from, which doesn't include the boards that the video has been given. */
export const signGuideBoardVideo = once((data: VideoGenerationData): string => {
  const { characterRefs, sceneRef, propRefs } = normalizeReferencePolicy(data.referencePolicy)
  const source = {
    prompt: toText(data.prompt),
    durationSeconds: data.videoDurationSeconds,
    uploads: readNodeUploads(data).map(({ blobHash }) => blobHash),
    entityIds: [...characterRefs, ...propRefs, ...(sceneRef ? [sceneRef] : [])].map(({ id }) => id).sort(),
  }
  return VIDEO_SOURCE_VERSION + hashStableValue(source)
})

function compactGuideBoardShotLabel(text: unknown): string {
  const line = toText(text).replace(/\s+/gu, ' ')
  return line.length > LABEL_LENGTH ? `${cutText(line, LABEL_LENGTH - 1)}…` : line
}
