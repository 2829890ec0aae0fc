import { useEffect, useEffectEvent, useState } from 'react'
import { isBlobHash } from '#schema/blob-hash'
import type { NodeReferenceItem } from '#schema/canvas/generation-inputs/index'
import type { VideoOperationSource } from '#schema/canvas/video-operation-patch'
import {
  normalizeVideoOperationDuration,
  type VideoOperation,
  type VideoOperationMode,
  videoOperationQuoteSeconds,
  videoOperationSourceLimits,
} from '#schema/generation/video-operation'
import { localStore } from '../../library/local-store'

export type OperationReference = Pick<NodeReferenceItem, 'connectionId' | 'title' | 'mediaKind' | 'mediaUrl'> & {
  zone?: string | undefined
}

export interface OperationSourceInput {
  value: VideoOperation | undefined
  references: readonly OperationReference[]
  /** The model can work on videos. */
  supported: boolean
  /** Names those who have such a model, where the present provider has none. */
  otherProviders?: string | undefined
  disabled: boolean
  /** The node shows a clip. Whoever edits there may mean that one, which isn't among its references. */
  hasOwnClip: boolean
  modelId: string
  onChange: (operation: VideoOperation | undefined, source?: VideoOperationSource) => void
}

type ProbeError = 'durationError' | 'sourceError'

/** Finds out how long the chosen video is before it becomes the source. The only one that can be meant is chosen unasked. */
export function useOperationSource({ value, references, supported, disabled, hasOwnClip, modelId, onChange }: OperationSourceInput) {
  const candidates = listCandidates(references)
  // What is asked or found under other circumstances counts for nothing.
  const circumstancesOf = (mode: VideoOperationMode | undefined) =>
    [modelId, mode, disabled, ...candidates.map(({ blobHash }) => blobHash).toSorted()].join()
  const circumstances = circumstancesOf(value?.mode)
  const [choice, setChoice] = useState<{ circumstances: string; blobHash: string; error?: ProbeError }>()
  if (choice && choice.circumstances !== circumstances) setChoice(undefined)

  const needsSource = value && !value.sourceBlobHash && supported && !disabled && !hasOwnClip
  const blobHash = choice?.blobHash ?? (needsSource ? findOnlySource(candidates) : undefined)
  const probed = choice?.error ? undefined : blobHash
  const mode = value?.mode

  const settle = useEffectEvent((hash: string, outcome: number | ProbeError) => {
    const connectionId = candidates.find((candidate) => candidate.blobHash === hash)?.connectionId
    setChoice(typeof outcome === 'number' ? undefined : { circumstances, blobHash: hash, error: outcome })
    if (typeof outcome === 'number' && value && connectionId)
      onChange({ ...value, sourceBlobHash: hash }, { connectionId, duration: outcome })
  })
  useEffect(() => {
    if (!probed || !mode) return
    let isCurrent = true
    void probe(probed, modelId, mode).then((outcome) => isCurrent && settle(probed, outcome))
    return () => {
      isCurrent = false
    }
  }, [probed, modelId, mode])

  const isGone = Boolean(value?.sourceBlobHash) && !candidates.some((candidate) => candidate.blobHash === value?.sourceBlobHash)
  return {
    candidates,
    isProbing: probed !== undefined,
    error: choice?.error ?? (isGone ? 'sourceError' : undefined),
    choose(this: void, hash: string) {
      if (!value) return
      setChoice({ circumstances, blobHash: hash })
      onChange({ ...value, sourceBlobHash: '' })
    },
    /** Each mode has limits of its own for the source, which is therefore measured anew. */
    keepFor(this: void, mode: VideoOperationMode) {
      if (value?.sourceBlobHash && !isGone) setChoice({ circumstances: circumstancesOf(mode), blobHash: value.sourceBlobHash })
    },
  } as const
}

/** Answers the seconds that an edit is priced for. */
async function probe(videoBlobHash: string, modelId: string, mode: VideoOperationMode): Promise<number | ProbeError> {
  const metadata = await localStore()
    ?.getVideoFrameMetadata({ videoBlobHash })
    .catch(() => undefined)
  if (!metadata?.durationSeconds) return 'sourceError'
  const seconds = normalizeVideoOperationDuration(metadata.durationSeconds)
  const { min, max } = videoOperationSourceLimits(modelId, mode)
  return seconds < min || seconds > max ? 'durationError' : videoOperationQuoteSeconds(seconds)
}

const STORED = 'tovan://blob/'

/** The stored videos among the references, each once. */
function listCandidates(references: readonly OperationReference[]) {
  const videos = references.flatMap((reference) => {
    const { mediaKind, mediaUrl = '' } = reference
    const blobHash = mediaUrl.slice(STORED.length).replace(/%3A/i, ':')
    return mediaKind === 'video' && mediaUrl.startsWith(STORED) && isBlobHash(blobHash) ? { ...reference, blobHash } : []
  })
  return videos.filter((video) => videos.find(({ blobHash }) => blobHash === video.blobHash) === video)
}

function findOnlySource(candidates: ReturnType<typeof listCandidates>): string | undefined {
  const selected = candidates.filter(({ zone }) => zone !== 'candidate')
  return [selected, candidates].find(({ length }) => length === 1)?.[0]?.blobHash
}
