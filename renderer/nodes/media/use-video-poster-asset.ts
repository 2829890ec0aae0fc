import { useEffect, useEffectEvent } from 'react'
import { createTovanAssetUrl } from '#schema/blob-hash'
import type { JsonRecord } from '#schema/record-reading'
import { useStoredVideoPosterAsset } from '../../foundation/media'
import { textOf } from './node-media'

/** The address of a still of the node's video. A new one is noted in the node, so that it is made only once. */
export function useVideoPosterAsset(data: JsonRecord, noteData: (patch: JsonRecord) => void, active = true): string | undefined {
  const videoBlobHash = textOf(data.videoBlobHash)
  // That of an earlier video would show another film.
  const current = videoBlobHash && data.videoPosterSourceBlobHash === videoBlobHash ? textOf(data.videoPosterBlobHash) : undefined
  const made = useStoredVideoPosterAsset(current ? undefined : videoBlobHash, active)
  const note = useEffectEvent(noteData)
  useEffect(() => {
    if (!videoBlobHash || current || !made) return
    note({ videoPosterBlobHash: made.blobHash, videoPosterSourceBlobHash: videoBlobHash, videoPosterMimeType: made.mimeType })
  }, [videoBlobHash, current, made])
  const shown = current ?? made?.blobHash
  return shown && createTovanAssetUrl(shown)
}
