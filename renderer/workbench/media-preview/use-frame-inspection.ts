/*
 * Holds the state behind looking at a stored video frame by frame: the frame data, the current
 * index, playback and the progress of a capture. Frame data is read once for the hash, and until
 * it arrives seeking and capturing do nothing, while playing already works. Seeks set the player's
 * time, and the player's events in turn set the index, so both stay in step. The returned
 * videoProps must be spread on the video element, or neither direction works.
 */
import { useEffect, useRef, useState } from 'react'
import type { CapturedVideoFrame, VideoFrameMetadata } from '#bridge/local-store/media'
import { useExclusiveMediaPlayback } from '../../foundation/media'
import { localStore } from '../../library/local-store'
import { clampFrameIndex, getFrameIndexAt, getFrameSeekTime, getMaxFrameIndex, withFrameCount } from './video-frames'

/** Puts a captured frame on the canvas. Answers the id of its node, or nothing when there is none. */
export type CaptureHandler = (capture: CapturedVideoFrame) => string | null | undefined | Promise<string | null | undefined>

export type FrameInspection = ReturnType<typeof useFrameInspection>

/** Looks at one video frame by frame. Another video takes another use of it. */
export function useFrameInspection(videoBlobHash: string, onFrameCaptured: CaptureHandler) {
  const video = useRef<HTMLVideoElement>(null)
  // Lets answers that arrive after unmounting be dropped.
  const isShown = useRef(true)
  const [probed, setMetadata] = useState<VideoFrameMetadata | null>(null)
  // NaN until the player knows a duration; withFrameCount then leaves the count as it was read.
  const [playerSeconds, setPlayerSeconds] = useState(Number.NaN)
  // Derived on every render, so a duration that comes late still bounds the frames.
  const metadata = probed && withFrameCount(probed, playerSeconds)
  const [metadataFailed, setMetadataFailed] = useState(false)
  const [frameIndex, setFrameIndex] = useState(0)
  const [isPlaying, setPlaying] = useState(false)
  const [isCapturing, setCapturing] = useState(false)
  const [captureFailed, setCaptureFailed] = useState(false)
  const [capturedIndex, setCapturedIndex] = useState<number | null>(null)
  useExclusiveMediaPlayback(isPlaying, () => video.current?.pause())

  useEffect(() => {
    // Set again here because the cleanup clears it, and effects can run more than once on the same
    // component.
    isShown.current = true
    readMetadata(videoBlobHash).then(
      (read) => isShown.current && setMetadata(read),
      () => isShown.current && setMetadataFailed(true),
    )
    return () => {
      isShown.current = false
    }
  }, [videoBlobHash])

  function seekToFrame(index: number) {
    if (!metadata || !video.current) return
    const next = clampFrameIndex(index, metadata)
    video.current.pause()
    // Aims at the middle of the frame: index 4 at 25 frames per second gives 4.5 / 25 = 0.18
    // seconds, which followVideo turns back into 4.
    video.current.currentTime = getFrameSeekTime(next, metadata)
    setPlaying(false)
    setFrameIndex(next)
    setCaptureFailed(false)
    setCapturedIndex(null)
  }

  function togglePlayback() {
    if (!video.current) return
    if (!video.current.paused) return video.current.pause()
    // On the last frame, playing starts over from the first. While the length is unknown the last
    // index is infinite, so this never applies.
    if (metadata && frameIndex >= getMaxFrameIndex(metadata)) seekToFrame(0)
    video.current.play().catch(() => setPlaying(false))
  }

  function followVideo() {
    if (metadata && video.current) setFrameIndex(getFrameIndexAt(video.current.currentTime, metadata))
  }

  /** The frame that was shown when it was asked for, whatever is shown when it is ready. */
  async function capture() {
    const store = localStore()
    if (!store || !metadata || isCapturing) return
    setCapturing(true)
    setCaptureFailed(false)
    setCapturedIndex(null)
    try {
      const frame = await store.extractVideoFrame({ videoBlobHash, frameIndex })
      // If the inspector closed in the meantime, the frame isn't handed on and no node is made.
      if (!isShown.current) return
      const nodeId = await onFrameCaptured(frame)
      // The index comes from the captured frame, since the shown one may have moved during the
      // wait. No id counts as a failure.
      if (nodeId) setCapturedIndex(frame.frameIndex)
      else setCaptureFailed(true)
    } catch {
      setCaptureFailed(true)
    } finally {
      setCapturing(false)
    }
  }

  const videoProps = {
    ref: video,
    onLoadedMetadata: () => {
      // Frame data can arrive before the player is ready, so a frame chosen by then is sought
      // again once the player has loaded.
      if (metadata && frameIndex !== 0 && video.current) video.current.currentTime = getFrameSeekTime(frameIndex, metadata)
    },
    onDurationChange: () => setPlayerSeconds(video.current?.duration ?? Number.NaN),
    onTimeUpdate: followVideo,
    onSeeked: followVideo,
    onPlay: () => setPlaying(true),
    onPause: () => setPlaying(false),
    onEnded: () => setPlaying(false),
  }
  const frames = { metadata, metadataFailed, frameIndex, isPlaying, videoProps, seekToFrame, togglePlayback }
  return { ...frames, isCapturing, captureFailed, capturedIndex, capture }
}

async function readMetadata(videoBlobHash: string): Promise<VideoFrameMetadata> {
  const store = localStore()
  if (!store) throw new Error('Frames are read by the desktop app.')
  return store.getVideoFrameMetadata({ videoBlobHash })
}
