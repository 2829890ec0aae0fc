/*
 * Records a preview as an MP4 in memory and answers it as base64 text with its size and duration.
 * The caller supplies a picture for each time asked for; each is drawn onto one canvas, which the
 * encoder reads before the next is requested. A failure while encoding cancels the output and is
 * thrown with its cause.
 */
import { blobToDataUrl } from '../../workbench/clipboard/clipboard-image'
import type { DirectorStagePreviewExport } from '../persist-preview-video'
import { PREVIEW_FRAMES_PER_SECOND } from '../timeline/timeline-times'
import type { DirectorStageFrame } from '../viewport/viewport-props'

const BITS_PER_SECOND = 6_000_000

type RecordedVideo = Pick<DirectorStagePreviewExport, 'base64Data' | 'mimeType' | 'width' | 'height' | 'durationSeconds'>

/** Encodes frame by frame and not by the clock: a slow machine makes the same video, and the file states its duration. */
export async function recordPreviewVideo(
  durationSeconds: number,
  frameAt: (time: number) => Promise<DirectorStageFrame>,
): Promise<RecordedVideo> {
  const { BufferTarget, CanvasSource, Mp4OutputFormat, Output } = await import('mediabunny')
  // Taken before anything is set up, because its size becomes that of the canvas and the video. It
  // is used again as frame 0.
  const first = await frameAt(0)
  const { width, height } = first
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d', { alpha: false })
  if (!context) throw new Error('Director Stage preview canvas is unavailable.')
  const output = new Output({ format: new Mp4OutputFormat({ fastStart: 'in-memory' }), target: new BufferTarget() })
  const source = new CanvasSource(canvas, { codec: 'avc', bitrate: BITS_PER_SECOND })
  output.addVideoTrack(source, { frameRate: PREVIEW_FRAMES_PER_SECOND })
  try {
    await output.start()
    // Rounds to whole frames: at a rate of 30, for example, 2.5 s gives 75 frames, the last one
    // starting at 74/30 s.
    for (let index = 0; index < Math.round(durationSeconds * PREVIEW_FRAMES_PER_SECOND); index++) {
      const time = index / PREVIEW_FRAMES_PER_SECOND
      const frame = index === 0 ? first : await frameAt(time)
      // Through a transparent background the frame before would show.
      context.clearRect(0, 0, width, height)
      // Drawn at its own size and not scaled, so each frame must be as large as the first.
      context.drawImage(frame.canvas, 0, 0)
      await source.add(time, 1 / PREVIEW_FRAMES_PER_SECOND)
    }
    await output.finalize()
  } catch (cause) {
    await output.cancel()
    throw new Error('Director Stage preview recording failed.', { cause })
  }
  const { buffer } = output.target
  if (!buffer?.byteLength) throw new Error('Director Stage preview recording is empty.')
  return { base64Data: await readBlobAsBase64(new Blob([buffer])), mimeType: 'video/mp4', width, height, durationSeconds }
}

async function readBlobAsBase64(blob: Blob): Promise<string> {
  const dataUrl = await blobToDataUrl(blob).catch((cause) => {
    throw new Error('Director Stage preview video could not be read.', { cause })
  })
  // Keeps what follows the comma of the data URL: "data:…;base64,AAAA" becomes "AAAA".
  return dataUrl.slice(dataUrl.indexOf(',') + 1)
}
