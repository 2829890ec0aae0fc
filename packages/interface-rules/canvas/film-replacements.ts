import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { readCompositionClips, sameClips } from '#schema/canvas/composition/composition-clip'
import type { CompositionData } from '#schema/canvas/composition/composition-record'
import { setFields } from '#schema/production/set-fields'
import { isRecord, type JsonRecord, toRecord } from '#schema/record-reading'

export interface FilmReplacement {
  windowId: string
  id: string
  /** The canvas with the user's cut. */
  before: CanvasDocument
}

/** Those of a canvas that its user has yet to hear of: they aren't in the document that was known, or have gone on since. */
export function listFilmReplacements(document: CanvasDocument, known?: CanvasDocument): FilmReplacement[] {
  return document.windows.flatMap((film) => {
    const { replacedFilm, clips }: CompositionData = film.type === 'composition' ? toRecord(film.data) : {}
    if (!isRecord(replacedFilm)) return []
    const earlier: CompositionData = toRecord(known?.windows.find(({ id }) => id === film.id)?.data)
    if (earlier.replacedFilm?.id === replacedFilm.id && sameClips(readCompositionClips(earlier.clips), readCompositionClips(clips)))
      return []
    const data: JsonRecord = setFields({ ...film.data, ...NO_CUT, ...replacedFilm.cut })
    return {
      windowId: film.id,
      id: replacedFilm.id,
      before: { ...document, windows: document.windows.map((window) => (window === film ? { ...film, data } : window)) },
    }
  })
}

const NO_CUT: CompositionData = {
  ...{ replacedFilm: undefined, clips: undefined, absentClips: undefined, clipOrderMode: undefined },
  ...{ excludedSourceWindowIds: undefined, excludedShotIds: undefined, aspectRatioId: undefined, exportPresetId: undefined },
}
