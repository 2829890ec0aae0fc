/** One picture of a collection's cover. */
export interface CollectionCoverMedia {
  kind: 'image' | 'video'
  src: string
  /** Of a video. */
  poster?: string | undefined
  videoBlobHash?: string | undefined
  /** May be empty, as may the time. */
  alt: string
  createdAt: string
}

const MOST = 4

/** The newest pictures, each once. Those without a time come last. */
export function selectCollectionCoverMedia(candidates: readonly CollectionCoverMedia[], limit = MOST): CollectionCoverMedia[] {
  const newestFirst = candidates.filter(({ src }) => src).sort((one, other) => compare(other.createdAt, one.createdAt))
  const distinct = new Map<string, CollectionCoverMedia>()
  for (const media of newestFirst) if (!distinct.has(media.src)) distinct.set(media.src, media)
  return [...distinct.values()].slice(0, Math.max(0, Math.min(MOST, limit)))
}

const compare = (one: string, other: string) => (one < other ? -1 : Number(one > other))
