import { DEFAULT_VIDEO_ASPECT_RATIO_ID } from '../../generation/media-aspect-ratios'
import { VIDEO_ASPECT_RATIO_IDS, type VideoAspectRatioId } from '../../production/shots/shot-generation-contract'
import { isEqual } from '../../is-equal'
import { isOneOf, readEnum } from '../../record-reading'
import type { CanvasDocument, CanvasWindow } from '../canvas-document'
import { indexWindows, once } from '../canvas-index'
import { readCompositionClips } from '../composition/composition-clip'
import { resolveCompositionOutputSize } from '../composition/composition-export'
import { type CompositionData, EDITED_COMPOSITION } from '../composition/composition-record'
import { makeRoomForClips } from '../layout/resized-clips'
import { findScriptComposition } from '../layout/script-composition'
import { asNode, type VideoGenerationData } from '../node-data'
import { updateMediaWindow } from '../normalize-canvas-window'
import { mapGeneratedScripts } from '../script-shots'
import { listShotVideos } from '../script-video-lookups'

/**
 * What all clips of a storyboard are ordered in: the format that somebody has chosen there, else that of its clips. Until it has either, a
 * storyboard goes by the latest other one, and a project's first by the project's show, or by the project before.
 */
export function readStoryboardFormat(
  windows: readonly CanvasWindow[],
  scriptWindowId: string,
  ofShow: VideoAspectRatioId = DEFAULT_VIDEO_ASPECT_RATIO_ID,
): VideoAspectRatioId {
  return mapKnownFormats(windows).get(scriptWindowId) ?? readLatestFormat(windows) ?? ofShow
}

/** What a new storyboard begins with. Undefined where there is none to go by. */
export const readLatestFormat = (windows: readonly CanvasWindow[]): VideoAspectRatioId | undefined =>
  [...mapKnownFormats(windows).values()].at(-1)

/** Whether a clip was ever ordered for a storyboard here, or a format chosen. What was only laid out is in one that nobody has seen. */
export const hasSettledFormat = once((windows: readonly CanvasWindow[]) =>
  [...mapGeneratedScripts(windows).keys()].some((id) => readChosenFormat(windows, id) || listClips(windows, id).some(wasOrdered)),
)

/** By the ids of the storyboards that have one. Every price of a storyboard asks whenever the canvas changes. */
const mapKnownFormats = once((windows: readonly CanvasWindow[]) => {
  const formats = new Map<string, VideoAspectRatioId>()
  for (const id of mapGeneratedScripts(windows).keys()) {
    const clips = listClips(windows, id)
    const ordered = clips.filter(wasOrdered)
    const telling = ordered.length > 0 ? ordered : clips
    const following = telling.filter((data) => !hasChosenFormat(data))
    const ofClips = findMostCommon(following.map(readClipFormat))
    // What was chosen for single clips tells something only where there is nothing else to go by.
    const ofOwnPanels = () => (formats.size === 0 ? findMostCommon(telling.map(readClipFormat)) : undefined)
    const format = readChosenFormat(windows, id) ?? ofClips ?? ofOwnPanels()
    if (format) formats.set(id, format)
  }
  return formats
})

const readChosenFormat = (windows: readonly CanvasWindow[], scriptWindowId: string) =>
  readEnum(indexWindows(windows).get(scriptWindowId)?.data, VIDEO_ASPECT_RATIO_IDS, 'aspectRatioId')

const listClips = (windows: readonly CanvasWindow[], scriptWindowId: string) =>
  listShotVideos(windows, scriptWindowId).flatMap(({ node }) => (node.data.sourceScriptShotMissing ? [] : node.data))

const hasChosenFormat = ({ aspectRatioSource }: VideoGenerationData) => aspectRatioSource === 'manual'

const wasOrdered = ({ status = 'idle' }: VideoGenerationData) => status !== 'idle'

/** Of the clip's next take. A file in its place has its own, whatever the panel says, until that is changed. */
function readClipFormat(data: VideoGenerationData): VideoAspectRatioId | undefined {
  const { generatedOrder, aspectRatioId } = data
  const isSettled = data.videoBlobHash && !hasChosenFormat(data) && (generatedOrder?.aspectRatio ?? aspectRatioId) === aspectRatioId
  return [isSettled ? data.renderedAspectRatioId : undefined, aspectRatioId].find((id) => isOneOf(VIDEO_ASPECT_RATIO_IDS, id))
}

/** Of two that are as common, the earlier. */
function findMostCommon(formats: readonly (VideoAspectRatioId | undefined)[]): VideoAspectRatioId | undefined {
  const counts = new Map<VideoAspectRatioId, number>()
  for (const format of formats) if (format) counts.set(format, (counts.get(format) ?? 0) + 1)
  return [...counts.keys()].reduce<VideoAspectRatioId | undefined>(
    (best, format) => (best === undefined || counts.get(format)! > counts.get(best)! ? format : best),
    undefined,
  )
}

/** The format that a clip keeps whatever its storyboard's is: it was chosen for this clip, or the clip was ordered in it. */
export function readOwnFormat(data: VideoGenerationData | undefined, ofStoryboard: VideoAspectRatioId): VideoAspectRatioId | undefined {
  const format = data && readClipFormat(data)
  const isOther = data && wasOrdered(data) && ![format, data.aspectRatioId].includes(ofStoryboard)
  return data && (isOther || hasChosenFormat(data)) ? format : undefined
}

/** What somebody chooses for the whole storyboard. Clips that go by it take it with their next take, and so does its film, once it has such a clip. */
export function chooseStoryboardFormat(
  document: CanvasDocument,
  scriptWindowId: string,
  aspectRatioId: VideoAspectRatioId,
  ofShow?: VideoAspectRatioId,
): CanvasDocument {
  const { windows } = document
  const former = readStoryboardFormat(windows, scriptWindowId, ofShow)
  const script = asNode(indexWindows(windows).get(scriptWindowId), 'script')
  const film = script && findScriptComposition(windows, script)
  const following = new Set(
    listShotVideos(windows, scriptWindowId).flatMap(({ node }) => (readOwnFormat(node.data, former) === undefined ? node.id : [])),
  )
  const follow = (window: CanvasWindow): CanvasWindow => {
    if (window === script) return { ...window, data: { ...window.data, aspectRatioId } }
    if (following.has(window.id)) return updateMediaWindow(window, { ...window.data, aspectRatioId })
    return window === film ? { ...window, data: followInFilm(window.data, former, aspectRatioId) } : window
  }
  const followed = windows.map(follow)
  const grown = followed.filter(({ id, height }, at) => following.has(id) && height > windows[at]!.height)
  const changed = { ...document, windows: followed }
  return script
    ? makeRoomForClips(
        changed,
        script,
        grown.map(({ id }) => id),
      )
    : changed
}

/** A film that has got another format in the cutting room keeps it. */
function followInFilm(data: CompositionData, former: VideoAspectRatioId, aspectRatioId: VideoAspectRatioId): CompositionData {
  if ((data.aspectRatioId === 'auto' ? data.plannedAspectRatioId : data.aspectRatioId) !== former) return data
  const followed = { ...data, ...filmOfClips(aspectRatioId) }
  const clips = readCompositionClips(data.clips)
  const isSame = isEqual(resolveCompositionOutputSize(data, clips), resolveCompositionOutputSize(followed, clips))
  return isSame ? followed : { ...followed, ...EDITED_COMPOSITION }
}

/** A film in the format of its clips: the planned one as soon as a clip has it. */
export const filmOfClips = (plannedAspectRatioId: VideoAspectRatioId) =>
  ({ aspectRatioId: 'auto', plannedAspectRatioId }) satisfies CompositionData

/**
 * Whoever orders most of a storyboard in another format has chosen that for all of it. Fewer clips keep theirs for themselves, and the others
 * stay as they are.
 */
export function followOrderedFormat(
  document: CanvasDocument,
  scriptWindowId: string,
  { aspectRatioId, shotIds }: { aspectRatioId: VideoAspectRatioId; shotIds: readonly string[] },
  ofShow?: VideoAspectRatioId,
): CanvasDocument {
  const { windows } = document
  if (aspectRatioId === readStoryboardFormat(windows, scriptWindowId, ofShow) && hasSettledFormat(windows)) return document
  const others = listShotVideos(windows, scriptWindowId).filter(({ shotId, node }) => !shotIds.includes(shotId) && wasOrdered(node.data))
  const alike = shotIds.length + others.filter(({ node }) => readClipFormat(node.data) === aspectRatioId).length
  // What nobody has chosen yields to the first choice. Whoever goes on with a serial has chosen before.
  const isChosen = readChosenFormat(windows, scriptWindowId) || [...mapKnownFormats(windows).keys()].some((id) => id !== scriptWindowId)
  const isMost = isChosen
    ? alike > (mapGeneratedScripts(windows).get(scriptWindowId)?.shots.length ?? 0) / 2
    : alike >= (shotIds.length + others.length) / 2
  return isMost ? chooseStoryboardFormat(document, scriptWindowId, aspectRatioId, ofShow) : document
}
