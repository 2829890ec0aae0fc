import { type SyntheticEvent, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { assetBytesUrl } from '../../asset-bytes'
import { clampMediaTime, clampMediaVolume, readMediaDuration } from './media-rules'
import { useExclusiveMediaPlayback } from './use-exclusive-media-playback'

interface MediaPlaybackOptions {
  src: string
  durationHint: number
  active: boolean
  /** Goes back to the poster at the end. */
  hasPoster: boolean
}

interface Playback {
  /** The media that it belongs to. */
  media: string
  /** The element exists. It plays as soon as it does. */
  isMounted: boolean
  hasShownFrame: boolean
  isPlaying: boolean
  currentTime: number
  /** 0 until the element tells. */
  duration: number
}

const UNMOUNTED = { isMounted: false, hasShownFrame: false, isPlaying: false }

/** Plays media in an element that exists only from the first start on. */
export function useMediaPlayback({ src, durationHint, active, hasPoster }: MediaPlaybackOptions) {
  const element = useRef<HTMLVideoElement>(null)
  const [volume, setVolume] = useState(1)
  const media = `${durationHint} ${src}`
  const untouched = { ...UNMOUNTED, media, currentTime: 0, duration: 0 }
  const [playback, setPlayback] = useState<Playback>(untouched)
  if (playback.media !== media) setPlayback(untouched)
  else if (!active && playback.isMounted) setPlayback({ ...playback, ...UNMOUNTED })

  const change = (changes: Partial<Playback>) => setPlayback((current) => ({ ...current, ...changes }))
  const { isMounted, hasShownFrame, isPlaying, currentTime } = playback
  const duration = playback.duration || readMediaDuration(durationHint)
  useExclusiveMediaPlayback(isPlaying, () => element.current?.pause())

  const play = (started: HTMLMediaElement) => {
    if (duration > 0 && started.currentTime >= duration) started.currentTime = 0
    started.play().catch(() => element.current === started && change({ isPlaying: false }))
  }
  const start = useEffectEvent((created: HTMLVideoElement) => {
    created.src = assetBytesUrl(src)
    created.volume = volume
    created.currentTime = currentTime
    play(created)
  })
  useLayoutEffect(() => {
    const created = element.current
    if (!isMounted || !created) return
    start(created)
    const frame = created instanceof HTMLVideoElement && created.requestVideoFrameCallback(() => change({ hasShownFrame: true }))
    return () => {
      if (frame) created.cancelVideoFrameCallback(frame)
      // Frees the decoder now and not with the next garbage collection.
      created.pause()
      created.removeAttribute('src')
      created.load()
    }
  }, [isMounted, media])

  // An element that has just been removed may still have something to tell.
  const hear = (read: (told: HTMLMediaElement) => Partial<Playback>) => (event: SyntheticEvent<HTMLMediaElement>) => {
    if (event.currentTarget === element.current) change(read(event.currentTarget))
  }
  const readDuration = hear((told) => ({ duration: readMediaDuration(told.duration) }))
  return {
    isMounted,
    hasShownFrame,
    elementProps: {
      ref: element,
      preload: 'auto',
      onLoadedMetadata: readDuration,
      onDurationChange: readDuration,
      onTimeUpdate: hear((told) => ({ currentTime: told.currentTime })),
      onPlay: hear(() => ({ isPlaying: true })),
      onPause: hear(() => ({ isPlaying: false })),
      onEnded: hear(() => ({ isPlaying: false, currentTime: 0, ...(hasPoster && UNMOUNTED) })),
      // An element never plays again after an error. The next start loads the media anew, from the same place.
      onError: hear(() => UNMOUNTED),
    },
    controls: {
      isPlaying,
      currentTime,
      duration,
      volume,
      onTogglePlay: () => {
        if (!active) return
        if (!element.current) change({ isMounted: true })
        else if (isPlaying) element.current.pause()
        else play(element.current)
      },
      onSeek: (time: number) => {
        const target = clampMediaTime(time, duration)
        if (element.current) element.current.currentTime = target
        change({ currentTime: target })
      },
      onVolumeChange: (value: number) => {
        const next = clampMediaVolume(value)
        if (element.current) element.current.volume = next
        setVolume(next)
      },
    },
  }
}
