import { chmodSync, readFileSync, writeFileSync } from 'node:fs'
import sharp from 'sharp'
import { expect, onTestFinished, test, vi } from 'vitest'
import { openTestStore } from '../store/test-store'
import { createMediaTools } from '.'
import { extractRepresentativeVideoPosterFrame, extractVideoFrameAtIndex, posterTime } from './extract-video-frame'
import { parseMediaProbe, probeCanvasExternalMedia, resolveVideoFrameSelection, toVideoFrameMetadata } from './probe-media'
import { chooseStableTailOffset, extractStableVideoTailFrame } from './extract-tail-frame'
import { runFfmpeg } from './run-ffmpeg'
import { makeMedia } from './test-media'

/** Red for half a second, then blue. */
const filmWith = (size: string) => [
  ...['-f', 'lavfi', '-i', `color=red:s=${size}:d=0.5:r=10`, '-f', 'lavfi', '-i', `color=blue:s=${size}:d=1.5:r=10`],
  ...['-filter_complex', 'concat=n=2', '-pix_fmt', 'yuv420p'],
]

test('only files with a stream of the expected kind are media', async () => {
  const film = makeMedia('Duration: 09:00:00 film.mp4', ...filmWith('320x180'))
  const sound = makeMedia('sound.mp3', '-f', 'lavfi', '-i', 'sine=d=1')
  expect(await probeCanvasExternalMedia(film, 'video')).toEqual({ width: 320, height: 180, durationSeconds: 2, frameRate: 10 })
  expect(await probeCanvasExternalMedia(film, 'audio')).toBeNull()
  expect(await probeCanvasExternalMedia(sound, 'audio')).toMatchObject({ width: null, durationSeconds: expect.closeTo(1, 0) })
  expect(await probeCanvasExternalMedia(makeMedia('empty.mp4'), 'video', { timeoutMs: 15_000 })).toBeNull()
})

test.runIf(process.platform !== 'win32')('a run ends with its program, also while another one holds its output open', async () => {
  const program = makeMedia('program')
  chmodSync(program, 0o755)
  writeFileSync(program, `#!/bin/sh\nsleep 600 &\necho $! > '${program}-pid'\necho done >&2\n`)
  vi.stubEnv('TOVAN_FFMPEG_PATH', program)
  onTestFinished(() => void vi.unstubAllEnvs())
  onTestFinished(() => void process.kill(Number(readFileSync(`${program}-pid`, 'utf8'))))
  expect(await runFfmpeg([])).toEqual({ code: 0, text: 'done\n' })
})

test.each([
  { name: 'recording.webm', kind: 'video', args: [...filmWith('64x64'), '-deadline', 'realtime', '-live', '1'], seconds: 2 },
  { name: 'late voice.aac', kind: 'audio', args: ['-f', 'lavfi', '-i', "aevalsrc='if(lt(t,5),0,random(0)-0.5)':d=10"], seconds: 10 },
] as const)('$name, which tells no length, has one', async ({ name, kind, args, seconds }) => {
  expect(await probeCanvasExternalMedia(makeMedia(name, ...args), kind)).toMatchObject({ durationSeconds: expect.closeTo(seconds, 0) })
})

test.each([
  { line: 'Video: h264 (avc1 / 0x31637661), yuv420p, 1920x1080 [SAR 1:1], 29.97 fps, 30 tbr', width: 1920, frameRate: 29.97 },
  {
    line: 'Video: h264, 1920x1080, 29.97 fps\n    Side data:\n      displaymatrix: rotation of -90.00 degrees',
    width: 1080,
    frameRate: 29.97,
  },
  { line: 'Video: h264, 1920x1080, 1000 fps', width: 1920, frameRate: null },
  { line: 'Video: none (0x31637661), 12 kb/s', width: null, frameRate: null },
])('$line', ({ line, width, frameRate }) => {
  const text = `  Duration: N/A, start: 0\n  Stream #0:1[0x2](und): ${line}`
  expect(parseMediaProbe(text, 'video')).toMatchObject({ width, frameRate, durationSeconds: null })
})

test('frames are counted from the length of the video', () => {
  const metadata = toVideoFrameMetadata({ width: 1, height: 1, durationSeconds: 2, frameRate: 30 })
  expect(metadata.frameCount).toBe(60)
  expect(resolveVideoFrameSelection(metadata, 1000)).toEqual({ frameIndex: 59, captureTimeSeconds: 59 / 30 })
  expect([10, 30, 2, 0.2, null].map(posterTime)).toEqual([0.8, 1, 0.25, expect.closeTo(0.15), 0.25])
})

test('pictures of a stored video', async () => {
  const store = openTestStore({ userId: 'mei' })
  const { blobHash: videoBlobHash } = await store.assets.importAssetFile(makeMedia('film.mp4', ...filmWith('1280x720')))
  const media = createMediaTools(store)
  const colourOf = async (picture: Buffer | string) => (await sharp(picture).stats()).dominant
  const first = await media.getStoredVideoPreview!({ videoBlobHash, frame: 'first' })
  expect(first).toMatchObject({ width: 640, height: 360 })
  expect(await colourOf(Buffer.from(first!.base64Data, 'base64'))).toMatchObject({ r: 248, b: 8 })

  const frame = await media.extractStoredVideoFrame!({ videoBlobHash, frameIndex: 99 })
  expect(frame).toMatchObject({ fileName: 'video-frame-000020.png', frameIndex: 19, width: 1280 })
  expect(await colourOf(frame.filePath)).toMatchObject({ r: 8, b: 248 })
  expect(await media.extractStoredVideoPosterFrame!({ videoBlobHash })).toMatchObject({ fileName: 'video-poster.png', height: 360 })

  const late = media.extractStoredVideoPosterFrame!({ videoBlobHash })
  store.setAccessContext(null)
  await expect(late).rejects.toThrow('Desktop account changed')
  expect(await media.getStoredVideoPreview!({ videoBlobHash })).toBeNull()
})

const isBlue = async (png: Buffer) => (await sharp(png).stats()).dominant.b > 200

test.each([
  {
    name: 'longer sound.mp4',
    args: ['-f', 'lavfi', '-i', 'sine=d=8', '-f', 'lavfi', '-i', 'color=red:d=0.2[a];color=blue:d=0.2[b];[a][b]concat'],
  },
  { name: 'recording without a duration.webm', args: [...filmWith('320x180'), '-live', '1'] },
])('the end of a $name is found, and it has a poster', async ({ name, args }) => {
  const film = makeMedia(name, ...args)
  expect(await isBlue((await extractStableVideoTailFrame(film)).data)).toBe(true)
  expect(await isBlue((await extractVideoFrameAtIndex(film, 1000)).data)).toBe(true)
  expect(await isBlue((await extractRepresentativeVideoPosterFrame(film)).data)).toBe(false)
})

test('a video whose pixels are not square has the shape in which it is shown', async () => {
  const film = makeMedia('dvd.mp4', ...filmWith('720x576'), '-aspect', '16:9')
  expect(await probeCanvasExternalMedia(film, 'video')).toMatchObject({ width: 1024, height: 576 })
  expect(await extractRepresentativeVideoPosterFrame(film)).toMatchObject({ width: 640, height: 360 })
})

const still = (start: number, end: number) => `lavfi.freezedetect.freeze_start: ${start}\nlavfi.freezedetect.freeze_end: ${end}\n`

test.each([
  { name: 'the end of a late steady stretch', analysis: still(0.5, 0.8) + still(0.9, 1.4), offset: expect.closeTo(0.18) },
  { name: 'none that is early or short', analysis: still(0.2, 0.5) + still(1.3, 1.45), offset: null },
  { name: 'no fade to black', analysis: `${still(0.9, 1.4)}black_start:1 black_end:1.5`, offset: null },
])('the next shot goes on from $name', ({ analysis, offset }) => expect(chooseStableTailOffset(analysis, 10)).toEqual(offset))
