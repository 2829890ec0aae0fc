import { useSyncExternalStore } from 'react'
import { type JsonRecord, toTexts } from '#schema/record-reading'

const arrived = new Set<string>()
const listeners = new Set<() => void>()

/** A file has come from another device after its node. */
export function noteArrivedMedia(blobHash: string): void {
  arrived.add(blobHash)
  for (const listener of listeners) listener()
}

/** Another key once the file of a node's medium has come late: its card has given it up, and must begin anew. */
export function useArrivalKey({ imageBlobHash, videoBlobHash, videoPosterBlobHash, audioBlobHash }: JsonRecord): string {
  const files = toTexts([imageBlobHash, videoBlobHash, videoPosterBlobHash, audioBlobHash])
  return useSyncExternalStore(subscribe, () => files.filter((blobHash) => arrived.has(blobHash)).join())
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}
