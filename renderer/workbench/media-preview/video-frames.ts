import type { VideoFrameMetadata } from '#bridge/local-store/media'
import { clamp } from '#schema/record-reading'

type Frames = Pick<VideoFrameMetadata, 'frameRate' | 'frameCount'>

/** Where the file doesn't tell how long it is, the player may find out. */
export function withFrameCount<Known extends Frames>(frames: Known, playerSeconds: number): Known {
  if (frames.frameCount || !Number.isFinite(playerSeconds)) return frames
  return { ...frames, frameCount: Math.round(playerSeconds * frames.frameRate) }
}

/** Of the last frame that can be looked at. Unbounded while the length is unknown. */
export const getMaxFrameIndex = ({ frameCount }: Frames): number => Math.max(0, (frameCount ?? Number.POSITIVE_INFINITY) - 1)

export const clampFrameIndex = (index: number, frames: Frames): number => clamp(Math.round(index), 0, getMaxFrameIndex(frames))

/** When a frame begins, in seconds. A capture takes the picture of this moment. */
export const getFrameTime = (index: number, { frameRate }: Frames): number => index / frameRate

/** Where to put the player. At a frame's very beginning, rounding could show the one before. */
export const getFrameSeekTime = (index: number, { frameRate }: Frames): number => (index + 0.5) / frameRate

/** The frame that is shown at that time. */
export const getFrameIndexAt = (seconds: number, frames: Frames): number =>
  clampFrameIndex(Math.floor(seconds * frames.frameRate + ROUNDING), frames)

/** The player's times are microseconds, which can lie a little before the frame that they name. */
const ROUNDING = 1e-3
