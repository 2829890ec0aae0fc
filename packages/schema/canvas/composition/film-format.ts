import { DEFAULT_VIDEO_ASPECT_RATIO_ID, toClosestVideoAspectRatioId } from '../../generation/media-aspect-ratios'
import { VIDEO_ASPECT_RATIO_IDS, type VideoAspectRatioId } from '../../production/shots/shot-generation-contract'
import { readEnum, toText, toTexts } from '../../record-reading'
import type { CanvasDocument, CanvasWindow } from '../canvas-document'
import { indexTargets, indexWindows } from '../canvas-index'
import { awaitsResult } from '../generation-state/index'
import { makeRoomForClips } from '../layout/clip-room'
import { findClipsAndFilms } from '../layout/script-composition'
import { asNode, type VideoGenerationData } from '../node-data'
import { normalizeWorkbenchWindow } from '../normalize-canvas-window'
import { readCompositionClips } from './composition-clip'
import { readAutomaticFormat } from './composition-export'
import type { CompositionData } from './composition-record'

/** What it writes into a film when somebody gives it another format. */
export function chooseFilmFormat(film: CompositionData, aspectRatioId: string): CompositionData {
  if (aspectRatioId === film.aspectRatioId) return {}
  return {
    aspectRatioId,
    formerAspectRatioIds: [...new Set([...toTexts(film.formerAspectRatioIds), readFilmFormat(film) ?? DEFAULT_VIDEO_ASPECT_RATIO_ID])],
  }
}

/** Nothing while a film has the format that it began with, or that of its clips. */
function readChosenFormat({ aspectRatioId, formerAspectRatioIds }: CompositionData): VideoAspectRatioId | undefined {
  const isChosen = toTexts(formerAspectRatioIds).length > 0 && aspectRatioId && aspectRatioId !== 'auto'
  return isChosen ? toClosestVideoAspectRatioId(aspectRatioId) : undefined
}

/** The same for the film of a script. */
export function findChosenFormat(document: CanvasDocument, scriptWindowId: string): VideoAspectRatioId | undefined {
  const film = indexWindows(document.windows).get(findClipsAndFilms(document, scriptWindowId).filmIds[0] ?? '')
  return film && readChosenFormat(film.data)
}

/** What a script's new clips are made in: the format that was chosen for their film, else that of the first clip. */
export function findFormatOfNewClips(document: CanvasDocument, scriptWindowId: string): VideoAspectRatioId | undefined {
  const chosen = findChosenFormat(document, scriptWindowId)
  return chosen ?? readEnum(findClipsAndFilms(document, scriptWindowId).clips[0]?.data, VIDEO_ASPECT_RATIO_IDS, 'aspectRatioId')
}

/** What the next take of a finished clip is made in when nobody says otherwise: its film's format, unless the clip was given one of its own. */
export function readNextFormat(document: CanvasDocument, clipId: string, { aspectRatioId, renderedAspectRatioId }: VideoGenerationData) {
  const film = findFilmOfClip(document, clipId)?.data ?? {}
  const isFilmsFormer = aspectRatioId === renderedAspectRatioId && toTexts(film.formerAspectRatioIds).includes(toText(aspectRatioId))
  return (isFilmsFormer && readChosenFormat(film)) || aspectRatioId
}

/** Clips that aren't made yet take another format along with their film, unless they were given one of their own. */
export function followFilmFormats(document: CanvasDocument, before: CanvasDocument): CanvasDocument {
  const earlier = indexWindows(before.windows)
  const formerFormats = new Map(
    document.windows.flatMap(({ id, type, data }): [string, string][] => {
      const known = type === 'composition' ? earlier.get(id)?.data : undefined
      const isChanged = known && known !== data && known.aspectRatioId !== data.aspectRatioId && readFilmFormat(data)
      return isChanged ? [[id, readFilmFormat(known) ?? DEFAULT_VIDEO_ASPECT_RATIO_ID]] : []
    }),
  )
  if (formerFormats.size === 0) return document
  const follow = (window: CanvasWindow) => {
    const clip = asNode(window, 'video-generation')
    const isMade = clip && (clip.data.status === 'complete' || clip.data.videoBlobHash || awaitsResult(clip.data))
    const film = clip && !isMade ? findFilmOfClip(document, clip.id) : undefined
    if (!clip || !film || clip.data.aspectRatioId !== formerFormats.get(film.id)) return window
    const aspectRatioId = toClosestVideoAspectRatioId(readFilmFormat(film.data))
    return normalizeWorkbenchWindow({ ...clip, data: { ...clip.data, aspectRatioId }, updatedAt: new Date().toISOString() })
  }
  return makeRoomForClips({ ...document, windows: document.windows.map(follow) }, document)
}

/** The first that the clip is in: a user's later cut for another place leaves it as it is. */
function findFilmOfClip({ windows, connections }: CanvasDocument, clipId: string): CanvasWindow | undefined {
  const targets = indexTargets(connections).get(clipId)
  return windows.find(({ id, type }) => type === 'composition' && targets?.includes(id))
}

/** Nothing for one that waits for its clips to tell it. */
function readFilmFormat(film: CompositionData): string | undefined {
  const { aspectRatioId } = film
  return aspectRatioId && aspectRatioId !== 'auto' ? aspectRatioId : readAutomaticFormat(film, readCompositionClips(film.clips))
}
