import { Palette } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { ImageWithFallback } from '../../foundation/media'
import { worldStylePresetPreviewUrl, worldStylePresetVideoUrl } from './style-presentation'

export interface WorldStylePreviewMediaProps {
  alt: string
  imageUrl?: string | undefined
  /** The preset whose clip plays. */
  presetId?: string | undefined
  /** For grids, where most clips are out of sight. */
  playWhenVisibleOnly?: boolean
}

const MIN_VISIBLE_SHARE = 0.05

/** A style's looping clip, else its cover, else an icon. Fills its parent. */
export function WorldStylePreviewMedia({ alt, imageUrl, presetId, playWhenVisibleOnly = false }: WorldStylePreviewMediaProps) {
  const [failedClip, setFailedClip] = useState<string>()
  const clip = presetId && worldStylePresetVideoUrl(presetId)
  const cover = imageUrl ?? (presetId && worldStylePresetPreviewUrl(presetId))
  if (clip && clip !== failedClip) {
    return (
      <LoopingClip key={clip} src={clip} poster={cover} label={alt} inSightOnly={playWhenVisibleOnly} onError={() => setFailedClip(clip)} />
    )
  }
  if (cover) return <ImageWithFallback src={cover} alt={alt} loading="lazy" className="size-full object-cover" />
  return (
    <span className="grid size-full place-items-center text-fg-muted">
      <Palette size={28} />
    </span>
  )
}

interface LoopingClipProps {
  src: string
  poster: string | undefined
  label: string
  inSightOnly: boolean
  onError: () => void
}

function LoopingClip({ label, inSightOnly, ...media }: LoopingClipProps) {
  const ref = useRef<HTMLVideoElement>(null)
  useEffect(() => {
    const video = ref.current
    return video ? keepPlaying(video, inSightOnly) : undefined
  }, [inSightOnly])
  return (
    <video
      ref={ref}
      {...media}
      aria-label={label}
      muted
      loop
      playsInline
      disablePictureInPicture
      disableRemotePlayback
      tabIndex={-1}
      preload={inSightOnly ? 'metadata' : 'auto'}
      className="pointer-events-none size-full object-cover select-none"
    />
  )
}

function keepPlaying(video: HTMLVideoElement, inSightOnly: boolean): () => void {
  let isAllowed = !inSightOnly
  const follow = () => {
    if (!isAllowed || document.hidden) video.pause()
    // A refused start leaves the cover, which is all that is needed.
    else if (video.paused) video.play().catch(() => {})
  }
  const sight = new IntersectionObserver(
    (entries) => {
      isAllowed = (entries.at(-1)?.intersectionRatio ?? 0) >= MIN_VISIBLE_SHARE
      follow()
    },
    { threshold: MIN_VISIBLE_SHARE },
  )
  if (inSightOnly) sight.observe(video)
  const listening = new AbortController()
  const options = { signal: listening.signal }
  document.addEventListener('visibilitychange', follow, options)
  video.addEventListener('canplay', follow, options)
  video.addEventListener('pause', follow, options)
  follow()
  return () => {
    listening.abort()
    sight.disconnect()
  }
}
