const THUMBNAIL_COUNT = 12
const [THUMBNAIL_WIDTH, THUMBNAIL_HEIGHT] = [160, 90]
const PEAK_COUNT = 512
const SAMPLES_PER_PEAK = 24
const EVENT_LIMIT_MS = 4000
/** Enough for a waveform, and a fraction of the memory of the sound's own rate. */
const PEAK_SAMPLE_RATE = 8000

/** Small pictures from the middle of each twelfth of a video. */
export async function captureVideoFrames(url: string): Promise<HTMLCanvasElement[]> {
  const video = Object.assign(document.createElement('video'), { muted: true, playsInline: true, preload: 'auto', src: url })
  try {
    await waitForEvent(video, 'loadeddata')
    const duration = Number.isFinite(video.duration) && video.duration > 0 ? video.duration : 1
    const frames: HTMLCanvasElement[] = []
    for (let index = 0; index < THUMBNAIL_COUNT; index += 1) {
      video.currentTime = Math.min(Math.max(0, duration - 0.02), ((index + 0.5) / THUMBNAIL_COUNT) * duration)
      await waitForEvent(video, 'seeked')
      frames.push(drawThumbnail(video))
    }
    return frames
  } finally {
    releaseMediaElement(video)
  }
}

/** The middle of a picture of another shape, as on the main track. */
function drawThumbnail(video: HTMLVideoElement): HTMLCanvasElement {
  const canvas = Object.assign(document.createElement('canvas'), { width: THUMBNAIL_WIDTH, height: THUMBNAIL_HEIGHT })
  const context = canvas.getContext('2d')
  if (!context) throw new Error('Unable to create video preview canvas.')
  drawCovering(context, video, { width: video.videoWidth, height: video.videoHeight }, canvas)
  return canvas
}

interface Size {
  width: number
  height: number
}

/** Fills the target, and cuts what is too much equally from both sides. */
export function drawCovering(context: CanvasRenderingContext2D, picture: CanvasImageSource, source: Size, target: Size): void {
  const factor = Math.max(target.width / source.width, target.height / source.height)
  const [width, height] = [source.width * factor, source.height * factor]
  context.drawImage(picture, (target.width - width) / 2, (target.height - height) / 2, width, height)
}

/** How loud each slice of a file's sound is, from 0 to about 1. */
export async function captureAudioPeaks(url: string): Promise<Float32Array> {
  const response = await fetch(url)
  if (!response.ok) throw new Error('Unable to load clip audio.')
  const sound = await new OfflineAudioContext(1, 1, PEAK_SAMPLE_RATE).decodeAudioData(await response.arrayBuffer())
  const peaks = new Float32Array(PEAK_COUNT)
  for (let channel = 0; channel < sound.numberOfChannels; channel += 1) {
    const samples = sound.getChannelData(channel)
    const size = Math.max(1, Math.floor(samples.length / PEAK_COUNT))
    const step = Math.max(1, Math.floor(size / SAMPLES_PER_PEAK))
    for (let index = 0; index < Math.min(samples.length, size * PEAK_COUNT); index += step) {
      const block = Math.floor(index / size)
      peaks[block] = Math.max(peaks[block]!, Math.abs(samples[index]!))
    }
  }
  return peaks
}

export function waitForEvent(media: HTMLMediaElement, name: keyof HTMLMediaElementEventMap): Promise<void> {
  const listening = new AbortController()
  let timer: ReturnType<typeof setTimeout>
  return new Promise<void>((resolve, reject) => {
    timer = setTimeout(() => reject(new Error(`Timed out waiting for video ${name}.`)), EVENT_LIMIT_MS)
    media.addEventListener(name, () => resolve(), { signal: listening.signal })
    media.addEventListener('error', () => reject(new Error('Unable to load video preview.')), { signal: listening.signal })
  }).finally(() => {
    clearTimeout(timer)
    listening.abort()
  })
}

/** An element keeps its file and its decoder until it is made to load nothing. */
export function releaseMediaElement(media: HTMLMediaElement): void {
  media.pause()
  media.removeAttribute('src')
  media.load()
}
