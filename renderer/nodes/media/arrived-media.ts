import { useSyncExternalStore } from 'react'
import type { JsonRecord } from '#schema/record-reading'
import { textOf } from './node-media'

const arrived = new Set<string>()
const listeners = new Set<() => void>()

/** A file has come from another device after its node. */
export function noteArrivedMedia(blobHash: string): void {
  arrived.add(blobHash)
  for (const listener of listeners) listener()
}

/** Another key once the file of a node's medium has come late: its card has given it up, and must begin anew. */
export function useArrivalKey({ imageBlobHash, videoBlobHash, audioBlobHash }: JsonRecord): string | undefined {
  const blobHash = textOf(videoBlobHash) ?? textOf(imageBlobHash) ?? textOf(audioBlobHash)
  return useSyncExternalStore(subscribe, () => (blobHash && arrived.has(blobHash) ? blobHash : undefined))
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}
