import { skipToken, useQuery } from '@tanstack/react-query'
import { readVideoCreditInput, type VideoCreditInput } from '#schema/generation/video-billing'
import type { VideoOperation } from '#schema/generation/video-operation'
import { localStore } from '../../library/local-store'

const NO_INPUT_VIDEO: VideoCreditInput = { inputVideoSeconds: 0 }

/** What the cloud bills of the videos that a new one is made from. They are measured once. */
export function useVideoCreditInput(
  videoHashes: readonly string[],
  operation: VideoOperation | undefined,
  isWanted: boolean,
): { input: VideoCreditInput | undefined; isError: boolean } {
  const { data, isError } = useQuery({
    queryKey: ['video-credit-input', videoHashes, operation?.mode, operation?.sourceBlobHash],
    queryFn:
      isWanted && videoHashes.length > 0
        ? () => readVideoCreditInput(videoHashes, (videoBlobHash) => localStore()?.getVideoFrameMetadata({ videoBlobHash }), operation)
        : skipToken,
    staleTime: Infinity,
    retry: false,
  })
  return { input: videoHashes.length > 0 ? data : NO_INPUT_VIDEO, isError }
}
