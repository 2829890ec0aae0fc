import { useEffect, useEffectEvent, useState } from 'react'
import type { JsonRecord } from '#schema/record-reading'

const cards = new Set<(blobHash: string) => void>()

/** The file is there now. */
export function noteArrivedMedia(blobHash: string): void {
  for (const tell of cards) tell(blobHash)
}

/** Another key whenever a file comes that the node names already: its card has given it up, and must begin anew. */
export function useArrivalKey({ imageBlobHash, videoBlobHash, videoPosterBlobHash, audioBlobHash }: JsonRecord): number {
  const [arrivals, setArrivals] = useState(0)
  const tell = useEffectEvent((blobHash: string) => {
    if ([imageBlobHash, videoBlobHash, videoPosterBlobHash, audioBlobHash].includes(blobHash)) setArrivals((count) => count + 1)
  })
  useEffect(() => {
    const listen = (blobHash: string) => tell(blobHash)
    cards.add(listen)
    return () => void cards.delete(listen)
  }, [])
  return arrivals
}
