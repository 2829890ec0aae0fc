/*
 * Shows the film at the clock's time and puts a media player's controls around it. The clock's
 * store is the one source of time and of play or pause: the controls only call the clock, and the
 * change comes back as a render. When something in the scene has changed, an effect hands the
 * whole scene to a compositor that lives as long as the player. That draws into the canvas and
 * reports through its own stores what belongs beside the picture. While it is still loading, or
 * where it can't draw, a single video element shows one clip instead.
 */
import { type CSSProperties, useEffect, useMemo, useRef, useState } from 'react'
import { useStore } from 'zustand'
import { type CompositionClip, getCompositionDuration, isMainTrackClip } from '#schema/canvas/composition/composition-clip'
import type { OutputSize } from '#schema/canvas/composition/export-presets'
import { withPlainOpening } from '#schema/canvas/composition/main-track'
import { Spinner } from '../../foundation/controls'
import {
  type AbsentFiles,
  MediaPlayerController,
  mediaPlayerLabels,
  useAbsentMedia,
  useExclusiveMediaPlayback,
} from '../../foundation/media'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { clipUrl } from '../clip-url'
import type { CompositionClock } from '../composition-clock'
import { isClipActive } from './clip-timing'
import { type PlaybackState, synchronizeLivePlayback } from './live-playback'
import { PreviewCompositor } from './preview-compositor'

interface CompositionPreviewPlayerProps extends OutputSize {
  clips: readonly CompositionClip[]
  clock: CompositionClock
}

/** The film at the playhead, with the controls of a player. */
export function CompositionPreviewPlayer(props: CompositionPreviewPlayerProps) {
  // The player's key counts the clips whose file is absent. With two absent it is 2, and when one
  // file comes it turns to 1: React then drops the old player and mounts a new one, whose new
  // compositor opens its sources again. State held in the player, such as the volume, starts over
  // as well.
  const absent = useAbsentMedia()
  // A clip that could not be read is read anew once its file has come.
  return <Player key={props.clips.filter(({ blobHash }) => absent[blobHash]).length} {...props} absent={absent} />
}

function Player({ clips: cut, clock, width, height, absent }: CompositionPreviewPlayerProps & { absent: AbsentFiles }) {
  const { t } = useI18n()
  // The memo keeps one array for as long as the cut is the same. The compositor compares clips by
  // identity and checks its sources again for another array, which must not happen with each tick
  // of the clock.
  const clips = useMemo(() => withPlainOpening(cut), [cut])
  const { currentTimeSec: time, isPlaying } = useStore(clock.store)
  const [volume, setVolume] = useState(1)
  const [canvas, setCanvas] = useState<HTMLCanvasElement | null>(null)
  // The initializer runs once per mount, so renders share one compositor with its opened sources
  // and stores.
  const [compositor] = useState(() => new PreviewCompositor())
  const mode = useStore(compositor.mode)
  const unshown = useStore(compositor.unshown)
  const hasDrawn = useStore(compositor.hasDrawn)
  useExclusiveMediaPlayback(isPlaying, clock.pause)
  // This stands apart from the effect that shows the scene. Closing there would dispose the
  // sources with each new time.
  useEffect(() => () => compositor.close(), [compositor])
  // Another size clears the canvas, and another mode has other elements.
  useEffect(
    () => compositor.show({ clips, time, isPlaying, volume, canvas }),
    [compositor, clips, time, isPlaying, volume, canvas, width, height, mode],
  )

  const videos = clips.filter(({ mediaKind }) => mediaKind !== 'audio')
  const active = videos.filter((clip) => isClipActive(clip, time))
  // Where several clips overlap, the first one that can't be shown is named. In the other modes a
  // plain element has the picture, so no clip is called black.
  const black = mode === 'compositor' ? active.find(({ blobHash }) => unshown.has(blobHash)) : undefined
  // What is known of an absent file goes before the decoding status. The result is also the last
  // part of the notice's text key.
  const blackReason = black && (absent[black.blobHash] ?? unshown.get(black.blobHash) ?? 'error')
  // One element can show one clip, so the main track goes before an overlay. Without a main clip
  // at this time the first active one is taken, and in a gap there is none.
  const fallback = mode === 'compositor' ? undefined : (active.find(isMainTrackClip) ?? active[0])
  return (
    <div
      className="grid min-h-0 place-items-center bg-well p-6 [container-type:size]"
      style={{ '--ratio': width / height } as CSSProperties}
    >
      <MediaPlayerController
        // An upright film leaves its controls the room that they need.
        className="h-[min(100cqh,100cqw/var(--ratio))] w-[min(100cqw,max(360px,100cqh*var(--ratio)))] overflow-hidden rounded-lg"
        {...{ isPlaying, volume, currentTime: time, duration: getCompositionDuration(clips), labels: mediaPlayerLabels(t, 'video') }}
        onTogglePlay={clock.togglePlay}
        onSeek={clock.seek}
        onVolumeChange={setVolume}
      >
        {videos.length === 0 && (
          <p className="grid size-full place-items-center p-6 text-center text-fg-muted">{t('canvas.compositionDialog.selectHint')}</p>
        )}
        {videos.length > 0 && mode === 'compositor' && (
          <canvas
            ref={setCanvas}
            {...{ width, height }}
            role="img"
            aria-label={t('canvas.compositionDialog.player.canvasLabel')}
            className="size-full object-contain"
          />
        )}
        {fallback && <FallbackVideo key={fallback.id} clip={fallback} {...{ time, isPlaying }} volumeOf={() => volume} />}
        {videos.length > 0 && mode !== 'degraded' && !hasDrawn && (
          <p role="status" className="pointer-events-none absolute inset-0 grid place-content-center text-fg-secondary">
            <Spinner size={24} aria-label={t('common.loading')} />
          </p>
        )}
        {videos.length > 0 && mode === 'degraded' && <PreviewNotice>{t('canvas.compositionDialog.player.fallbackNotice')}</PreviewNotice>}
        {blackReason && (
          <PreviewNotice>
            {interpolateMessage(t(`canvas.compositionDialog.player.${blackReason}`), {
              clip: black.label || t('canvas.compositionDialog.clip'),
            })}
          </PreviewNotice>
        )}
      </MediaPlayerController>
    </div>
  )
}

const PreviewNotice = ({ children }: { children: string }) => (
  <p role="status" className="absolute inset-x-0 top-0 bg-fill-overlay px-3 py-1.5 text-center text-xs text-fg-secondary">
    {children}
  </p>
)

/** One clip at a time, without overlays and crossfades. */
function FallbackVideo({ clip, ...playback }: PlaybackState & { clip: CompositionClip }) {
  const video = useRef<HTMLVideoElement>(null)
  // Also called when a seek has ended: synchronizeLivePlayback doesn't move an element that is
  // still seeking, and in a paused film no further render may come to bring it to the latest time.
  function follow() {
    if (video.current) synchronizeLivePlayback(video.current, clip, playback)
  }
  // Without a dependency list this runs after each render, so a new time, play state or volume
  // reaches the element.
  useEffect(follow)
  return (
    <video ref={video} src={clipUrl(clip.blobHash)} preload="auto" playsInline className="size-full object-contain" onSeeked={follow} />
  )
}
