import { compactMainTrackClips } from '#schema/canvas/composition/main-track'
import { createSampleClip } from '#schema/canvas/composition/sample-clip'
import { captureAudioPeaks, captureVideoFrames, waitForEvent } from '#timeline/capture-clip-media'
import { paintTimeline } from '#timeline/paint-timeline'
import { readTimelineTheme } from '#timeline/timeline-theme'
import { clipUrl } from '../../renderer/composition/clip-url'
import { ClipVideoSource } from '../../renderer/composition/preview/clip-video-source'
import { compositeLayersOntoCanvas } from '../../renderer/composition/preview/composite-layers'

const JUMPS = Array.from({ length: 30 }, (_, jump) => (jump * 0.77) % 2)

/** Milliseconds from a jump to its picture: ours, and a plain video element's. */
async function measureJumps(blobHash: string): Promise<[number, number]> {
  const context = Object.assign(document.createElement('canvas'), { width: 1920, height: 1080 }).getContext('2d')!
  const source = new ClipVideoSource(blobHash)
  const video = Object.assign(document.createElement('video'), { src: clipUrl(blobHash), width: 960 })
  document.body.append(video)
  await Promise.all([source.load(), waitForEvent(video, 'loadeddata')])
  const total: [number, number] = [0, 0]
  for (const time of JUMPS) {
    let start = performance.now()
    const frame = (await source.getFrame(time))!
    compositeLayersOntoCanvas(context, [{ clip: createSampleClip('clip'), source: frame, width: frame.width, height: frame.height }], time)
    await new Promise(requestAnimationFrame)
    total[0] += performance.now() - start
    start = performance.now()
    video.currentTime = time
    await waitForEvent(video, 'seeked')
    await new Promise(requestAnimationFrame)
    total[1] += performance.now() - start
  }
  video.remove()
  return [total[0] / JUMPS.length, total[1] / JUMPS.length]
}

/** Milliseconds of each picture while 300 clips scroll past, until its pixels are there. */
async function measureTimeline(blobHash: string, pixelsPerSecond: number): Promise<number[]> {
  const [frames, peaks] = await Promise.all([captureVideoFrames(clipUrl(blobHash)), captureAudioPeaks(clipUrl(blobHash))])
  const shown = compactMainTrackClips(Array.from({ length: 300 }, (_, index) => createSampleClip(`${index}`)))
  const canvas = document.body.appendChild(document.createElement('canvas'))
  const previews = { getFrames: () => frames, getPeaks: () => peaks }
  const picture = {
    shown,
    previews,
    layout: { pixelsPerSecond, tracks: [0] },
    theme: readTimelineTheme(canvas),
    selectedId: '3',
    untitled: 'Clip',
  }
  const times: number[] = []
  for (let step = 0; step < 200; step += 1) {
    await new Promise(requestAnimationFrame)
    const start = performance.now()
    paintTimeline(canvas, { ...picture, view: { scrollLeft: step * pixelsPerSecond, scrollTop: 0, width: 1400, height: 300 } })
    canvas.getContext('2d')?.getImageData(0, 0, 1, 1)
    times.push(performance.now() - start)
  }
  canvas.remove()
  return times
}

Object.assign(globalThis, { measureJumps, measureTimeline })
