import type { ReactNode } from 'react'
import { classNames } from '../../controls'
import { useAbsence } from '../absent-media'
import { CoverVideo } from '../cover-video'
import { CoverImage } from '../image-with-fallback'
import { MediaNote } from '../media-note'
import { MediaPlayerController } from './media-player-controller'
import type { MediaPlayerLabels } from './media-player-controls'
import { useMediaPlayback } from './use-media-playback'

export interface MediaPlayerProps {
  kind: 'video' | 'audio'
  src: string
  labels: MediaPlayerLabels
  /** Whether it may play and can be reached with the Tab key. */
  active?: boolean
  allowFullscreen?: boolean
  controlsVariant?: 'overlay' | 'panel'
  /** In seconds, for as long as the media itself hasn't told. */
  durationHint?: number
  poster?: string | null | undefined
  posterAlt?: string
  /** Stands in for a missing poster, and for the picture that sound doesn't have. */
  placeholder?: ReactNode
  /** Instead of filling the screen. */
  onSurfaceDoubleClick?: (() => void) | undefined
  className?: string | undefined
  /** For the video and its poster. */
  mediaClassName?: string | undefined
  surfaceClassName?: string | undefined
  controlsClassName?: string | undefined
}

/** Plays a video or a sound. Nothing of it is loaded before the user starts it. */
export function MediaPlayer({
  kind,
  src,
  labels,
  active = true,
  allowFullscreen = kind === 'video',
  controlsVariant = kind === 'video' ? 'overlay' : 'panel',
  durationHint = 0,
  poster,
  posterAlt = '',
  placeholder,
  mediaClassName,
  ...surface
}: MediaPlayerProps) {
  const isVideo = kind === 'video'
  const { isMounted, hasShownFrame, elementProps, controls } = useMediaPlayback({
    src,
    durationHint,
    active,
    hasPoster: isVideo && Boolean(poster),
  })
  const absence = useAbsence(src)
  if (absence) {
    return (
      <div className={classNames('media-player', surface.className)}>
        {isVideo && poster && <CoverImage src={poster} alt={posterAlt} className={mediaClassName} />}
        <span className={classNames('absolute inset-0 grid', poster ? 'bg-fill-overlay text-fg-on-media' : 'text-fg-muted')}>
          <MediaNote reason={absence} />
        </span>
      </div>
    )
  }
  return (
    <MediaPlayerController
      {...surface}
      {...controls}
      labels={labels}
      active={active}
      allowFullscreen={allowFullscreen}
      controlsVariant={controlsVariant}
    >
      {isMounted &&
        (isVideo ? <CoverVideo playsInline className={mediaClassName} {...elementProps} /> : <audio hidden {...elementProps} />)}
      {/* The first frame takes its place, never a black box. */}
      {!hasShownFrame && (
        <div className={classNames('grid size-full place-items-center', isVideo && isMounted && 'pointer-events-none absolute inset-0')}>
          {isVideo && poster ? <CoverImage src={poster} alt={posterAlt} className={mediaClassName} /> : placeholder}
        </div>
      )}
    </MediaPlayerController>
  )
}
