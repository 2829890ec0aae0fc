import { useEffect, useState } from 'react'
import { createTovanAssetUrl } from '#schema/blob-hash'
import { assetBytesUrl } from '../../foundation/asset-bytes'

export interface VoicePreview {
  playingBlobHash: string | null
  toggle: (voice: { sampleBlobHash: string }) => void
}

/** Plays one voice sample at a time. One that can't be played just stops. */
export function useVoicePreview(): VoicePreview {
  const [playingBlobHash, setPlaying] = useState<string | null>(null)

  useEffect(() => {
    if (!playingBlobHash) return
    const player = new Audio(assetBytesUrl(createTovanAssetUrl(playingBlobHash)))
    let isCurrent = true
    const stop = () => isCurrent && setPlaying(null)
    player.addEventListener('ended', stop)
    player.addEventListener('error', stop)
    player.play().catch(stop)
    return () => {
      isCurrent = false
      player.pause()
    }
  }, [playingBlobHash])

  return { playingBlobHash, toggle: ({ sampleBlobHash }) => setPlaying((playing) => (playing === sampleBlobHash ? null : sampleBlobHash)) }
}
