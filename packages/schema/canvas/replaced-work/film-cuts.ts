import { isEqual } from '../../is-equal'
import { type JsonRecord, toList, toRecord, toText, toTexts } from '../../record-reading'

/** What users decide of a clip in the cutting room. The rest follows from its place, its file and its shot. */
const CUT_FIELDS = ['trimStart', 'trimEnd', 'x', 'y', 'scale', 'volume', 'muted', 'transitionIn']

/** The common film without the clips that one side removed and the other has cut anew, which stay like nodes. */
export function withoutRecutClips(common: JsonRecord, sides: readonly JsonRecord[]): JsonRecord {
  const before = readCuts(common)
  const after = sides.map(readCuts)
  const isRecut = (id: string) => {
    const [cut, ...others] = after.map((cuts) => cuts.get(id)).filter((found) => found !== undefined)
    return cut !== undefined && others.length === 0 && listNewFields(before.get(id), cut).length > 0
  }
  return { ...common, clips: listClips(common).filter(({ id }) => !isRecut(toText(id))) }
}

/** Whether `version` has cut a clip anew that is cut otherwise now, or gone. */
export function isCutLost(common: JsonRecord, version: JsonRecord, united: JsonRecord): boolean {
  const [before, now] = [readCuts(common), readCuts(united)]
  return [...readCuts(version)].some(([id, cut]) => {
    const lost = listNewFields(now.get(id), cut)
    return listNewFields(before.get(id), cut).some((field) => lost.includes(field))
  })
}

/** A source whose clips stay must not be left out of the film any more, or its canvas would take them away. */
export function includeSourcesOfClips(film: JsonRecord, shotIdOf: (windowId: string) => unknown): JsonRecord {
  const { excludedSourceWindowIds, excludedShotIds } = film
  if (excludedSourceWindowIds === undefined && excludedShotIds === undefined) return film
  const sources = new Set(listClips(film).map(({ sourceWindowId }) => toText(sourceWindowId)))
  const shots = new Set([...sources].map(shotIdOf))
  return {
    ...film,
    ...(excludedSourceWindowIds !== undefined && {
      excludedSourceWindowIds: toTexts(excludedSourceWindowIds).filter((id) => !sources.has(id)),
    }),
    ...(excludedShotIds !== undefined && { excludedShotIds: toTexts(excludedShotIds).filter((id) => !shots.has(id)) }),
  }
}

const listNewFields = (other: JsonRecord = {}, cut: JsonRecord) => CUT_FIELDS.filter((field) => !isEqual(cut[field], other[field]))

const listClips = ({ clips }: JsonRecord) => toList(clips).map(toRecord)

const readCuts = (film: JsonRecord) => new Map(listClips(film).map((clip) => [toText(clip.id), readCut(clip)]))

function readCut(clip: JsonRecord): JsonRecord {
  const cut = Object.fromEntries(CUT_FIELDS.map((field) => [field, clip[field]]))
  return clip.trimSource === 'source_editorial' ? { ...cut, trimEnd: undefined } : cut
}
