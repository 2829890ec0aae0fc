import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import {
  type CompositionClip,
  findSoundEnd,
  getClipEnd,
  getClipStart,
  getCompositionDuration,
  getSecondsWithoutPicture,
  isMainTrackClip,
  readCompositionClips,
  roundSeconds,
} from '#schema/canvas/composition/composition-clip'
import { findVideoSourceShot } from '#schema/canvas/generation-inputs/index'
import { type PreparedComposition, prepareComposition } from '#schema/canvas/composition/prepare-composition'
import type { GeneratedScriptShot } from '#schema/production/generated-script'
import { estimateSpeechSeconds } from '#schema/production/voices/speech-estimate'
import { toRecord, toTexts } from '#schema/record-reading'
import { fingerprint } from '../../db'
import type { LocalStore } from '../../store'
import { findCanvas, findWindow, type NodeTarget } from '../canvas/project-canvas'
import { nameThem, readVideoFormat } from '../lookups'

/** What the cutting room shows its user of a film. An agent would hear of it only from whoever watches the export. */
export function warnOfFilm(store: LocalStore, film: PreparedComposition): string | undefined {
  const seconds = getSecondsWithoutPicture(film.input.clips)
  const end = (film.durationSeconds - seconds).toFixed(1)
  const ending =
    seconds > 0 &&
    `The picture ends at ${end} s, and the sound goes on for ${seconds.toFixed(1)} s. Unless the user wants that, cut it there with its trimEnd.`
  const { secondsAfter = 0 } = (film.data.filledUntil !== undefined && findSoundEnd(film.input.clips)) || {}
  const silence =
    secondsAfter > 0 &&
    `The film has become longer than its sound, which had filled it: the last ${secondsAfter.toFixed(1)} s are without. Unless the user wants that, let it go on to the end.`
  return [ending, silence, warnOfCut(store, film)].filter(Boolean).join(' ') || undefined
}

/** Tells this cut of a film from another. */
export const identifyCut = ({ data }: CanvasWindow, { windows }: CanvasDocument) =>
  fingerprint(prepareComposition(data, undefined, windows).input)

/** A film takes minutes to render, and new takes come into its cut meanwhile. */
export function warnOfLaterCut(store: LocalStore, { projectId, windowId }: NodeTarget, film: string): string | undefined {
  const document = findCanvas(store, projectId)?.document
  const node = document && findWindow(document, windowId)
  if (!node || identifyCut(node, document) === film) return undefined
  return 'The cut was changed after this export began, and its film shows the earlier one. For the present one export again when this has ended, with another destinationPath if it has one.'
}

/** A clip plays what its node shows, whatever file is named for it. */
export function warnOfOtherFiles(given: readonly Partial<CompositionClip>[], clips: readonly CompositionClip[]): string | undefined {
  const files = new Map(clips.map(({ id, blobHash }) => [id, blobHash]))
  const others = given.flatMap(({ id = '', blobHash }) => (blobHash && (files.get(id) ?? blobHash) !== blobHash ? id : []))
  if (others.length === 0) return undefined
  return `These clips play what their nodes show, and not the files that you name: ${nameThem(others)}. An earlier take comes back with activate_canvas_media_version, and another file without sourceWindowId.`
}

/** What nobody misses of a line at either end, in seconds. */
const SILENCE = 0.2

/** Whose clip was cut in the middle of a line hears it break off. As far as its storyboard tells when it is said. */
export function warnOfBrokenLines(
  former: readonly CompositionClip[],
  clips: readonly CompositionClip[],
  document: CanvasDocument,
): string | undefined {
  const isHeard = (cut: readonly CompositionClip[], nodeId: string, second: number) =>
    cut.some(
      ({ sourceWindowId, trimStart = 0, trimEnd = Infinity }) => sourceWindowId === nodeId && trimStart <= second && second <= trimEnd,
    )
  const broken = [...new Set(clips.flatMap(({ sourceWindowId }) => sourceWindowId ?? []))].flatMap((nodeId) => {
    const node = findWindow(document, nodeId)
    const shot = node && findVideoSourceShot(node.data, document)?.shot
    return listFilmedRows(node, shot).flatMap(({ startSeconds, durationSeconds, dialogueOrNarration: line }) => {
      const end = startSeconds + Math.min(estimateSpeechSeconds(line), durationSeconds)
      const isBroken = (cut: readonly CompositionClip[]) =>
        isHeard(cut, nodeId, startSeconds + SILENCE) !== isHeard(cut, nodeId, end - SILENCE)
      const isSpoken = end - startSeconds > 2 * SILENCE
      return isSpoken && isBroken(clips) && !isBroken(former)
        ? `${line} (about ${startSeconds} to ${end.toFixed(1)} s of ${node?.title})`
        : []
    })
  })
  return broken.length > 0 ? `The cut breaks off what is said: ${nameThem(broken)}.` : undefined
}

/** A finished clip shows its rows in the order that they had then. Behind one that its shot has no more nobody knows when they begin. */
function listFilmedRows(node: CanvasWindow | undefined, shot: GeneratedScriptShot | undefined) {
  if (!shot?.timelineSegments) return shot ? [{ ...shot, startSeconds: 0 }] : []
  const rows = new Map(shot.timelineSegments.map((row) => [row.sourceShotId, row]))
  const ordered = toTexts(toRecord(node?.data.generatedOrder).rows)
  if (ordered.length === 0) return shot.timelineSegments
  const missing = ordered.findIndex((id) => !rows.has(id))
  const filmed = ordered.slice(0, missing < 0 ? undefined : missing).map((id) => rows.get(id)!)
  return filmed.map((row, place) => ({
    ...row,
    startSeconds: roundSeconds(filmed.slice(0, place).reduce((seconds, { durationSeconds }) => seconds + durationSeconds, 0)),
  }))
}

/** A sound under the pictures stays where it is when those before it become shorter. Whoever laid it under one of them hears where that is now. */
export function warnOfLeftSounds(former: readonly CompositionClip[], clips: readonly CompositionClip[]): string | undefined {
  const filmEnd = getCompositionDuration(former.filter(isMainTrackClip))
  const left = clips.flatMap((sound) => {
    const before = former.find(({ id }) => id === sound.id)
    const [start, end] = [getClipStart(sound), getClipEnd(sound)]
    if (isMainTrackClip(sound) || !before || getClipStart(before) !== start || getClipEnd(before) !== end) return []
    const places = [
      start > 0 && tellMovedPicture(former, clips, start, FRAME, 'began'),
      end < filmEnd && tellMovedPicture(former, clips, end, -FRAME, 'ended'),
    ].filter(Boolean)
    const name = sound.label || 'A sound'
    return places.length > 0
      ? `${name} stays from ${start.toFixed(1)} to ${end.toFixed(1)} s of the film, but ${places.join(', and ')}.`
      : []
  })
  return left.length > 0
    ? `${left.join(' ')} Where it belongs to that picture, move it with update_composition, but not when you take a change back.`
    : undefined
}

/** What lies at a cut belongs to the picture on its own side. */
const FRAME = 0.04

function tellMovedPicture(
  former: readonly CompositionClip[],
  clips: readonly CompositionClip[],
  second: number,
  inside: number,
  did: string,
) {
  const isShown = (clip: CompositionClip) =>
    isMainTrackClip(clip) && getClipStart(clip) <= second + inside && second + inside < getClipEnd(clip)
  const shown = former.find(isShown)
  const present = clips.find(({ id }) => id === shown?.id)
  if (!shown || !present) return undefined
  const now = getClipStart(present) + second - getClipStart(shown) + (shown.trimStart ?? 0) - (present.trimStart ?? 0)
  const isLeft = now + inside >= getClipStart(present) && now + inside <= getClipEnd(present)
  return isLeft && Math.abs(now - second) > SILENCE && `the picture with which it ${did} is at ${now.toFixed(1)} s now`
}

/** Somebody has chosen the format, for a phone or a platform, and may not know that the clips have another. */
function warnOfCut(store: LocalStore, { data, input }: PreparedComposition): string | undefined {
  const format = readVideoFormat(input)
  const clips = readCompositionClips(data.clips)
    .filter(isMainTrackClip)
    .map(({ blobHash, label }) => {
      const file = store.blobs.getAssetFile(blobHash) ?? {}
      return { blobHash, label, durationSeconds: 0, ...file, format: readVideoFormat(file) }
    })
  const cut = clips.filter((clip) => clip.format && clip.format !== format)
  if (cut.length === 0) return undefined
  const formats = [...new Set(cut.map((clip) => clip.format))].join(' or ')
  // One that plays twice is made once.
  const seconds = Math.ceil(
    [...new Map(cut.map((clip) => [clip.blobHash, clip.durationSeconds])).values()].reduce((sum, length) => sum + length, 0),
  )
  const anew = `order them with aspectRatio "${format}": to make the present ones anew buys ${seconds} s of video, so ask the user first.`
  if (cut.length < clips.length) {
    const names = nameThem(cut.map(({ label }) => label || 'one without a name'))
    return `The film is ${format}. Of these clips, which are ${formats}, the edges are cut off: ${names}. For clips that fill the film, ${anew}`
  }
  return `The film is ${format} and its clips are ${formats}, so that their edges are cut off. For a film in the format of its clips call update_composition with aspectRatio "auto" and exportPresetId "project", which costs nothing. For clips that fill a film of ${format}, ${anew}`
}
