import { setFields } from '../../production/set-fields'
import { type CompositionClip, getClipStart, isMainTrackClip } from './composition-clip'
import { compactMainTrackClips, compactMainTrackClipsInSequence } from './main-track'

/** How a clip was cut that has left the film with its node or its shot. Its media comes back with it. */
export type AbsentClip = Omit<CompositionClip, 'blobHash'> & {
  /** On the main track, also when that one is absent, too. The first clip follows none. */
  followsClipId?: string
}

/**
 * Those known before and those that leave now. `clips` are the ones that stay. What the user has disconnected doesn't come back by itself.
 */
export function listAbsentClips(
  earlier: readonly CompositionClip[],
  known: readonly AbsentClip[],
  clips: readonly CompositionClip[],
  isDisconnected: (nodeId: string) => boolean,
): AbsentClip[] {
  const isInFilm = createFilmTest(clips)
  const isAbsent = ({ id, sourceWindowId }: CompositionClip) =>
    sourceWindowId !== undefined && !isInFilm(sourceWindowId) && (!isDisconnected(sourceWindowId) || known.some((clip) => clip.id === id))
  let followsClipId: string | undefined
  return insertClips(earlier, known, known).flatMap((clip) => {
    const { blobHash: _blobHash, ...cut } = clip
    const absent = setFields<AbsentClip>({ ...cut, followsClipId })
    if (isMainTrackClip(clip)) followsClipId = clip.id
    return isAbsent(clip) ? absent : []
  })
}

/** The film with the clips of nodes that have come back, where they were. */
export function withReturnedClips(
  clips: readonly CompositionClip[],
  absent: readonly AbsentClip[],
  isFeeding: (nodeId: string | undefined) => boolean,
): readonly CompositionClip[] {
  const isInFilm = createFilmTest(clips)
  const returning = absent.filter(({ sourceWindowId }) => isFeeding(sourceWindowId) && !isInFilm(sourceWindowId))
  return returning.length > 0 ? compactMainTrackClipsInSequence(insertClips(clips, returning, absent)) : clips
}

function createFilmTest(clips: readonly CompositionClip[]): (nodeId: string | undefined) => boolean {
  const nodeIds = new Set(clips.map(({ sourceWindowId }) => sourceWindowId))
  return (nodeId) => nodeIds.has(nodeId)
}

/** Each behind the clip that it followed. */
function insertClips(clips: readonly CompositionClip[], added: readonly AbsentClip[], absent: readonly AbsentClip[]): CompositionClip[] {
  const film = compactMainTrackClips(clips)
  const absentById = new Map(absent.map((clip) => [clip.id, clip]))
  for (const clip of added) {
    const { followsClipId: _follows, ...cut } = clip
    film.splice(findPlace(film, absentById, clip), 0, { ...cut, blobHash: '' })
  }
  return film
}

function findPlace(film: readonly CompositionClip[], absentById: ReadonlyMap<string, AbsentClip>, clip: AbsentClip): number {
  const passed = new Set([clip.id])
  let before = clip.followsClipId
  while (before !== undefined && !passed.has(before)) {
    const place = film.findIndex(({ id }) => id === before)
    if (place >= 0) return place + 1
    passed.add(before)
    if (!absentById.has(before)) break
    before = absentById.get(before)?.followsClipId
  }
  if (before === undefined) return 0
  // The one that it followed was cut out meanwhile.
  const next = film.findIndex((other) => isMainTrackClip(other) && getClipStart(other) >= getClipStart(clip))
  return next < 0 ? film.length : next
}
