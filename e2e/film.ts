/*
 * Checks a finished film against the script and the clips on the canvas, and the ledger against
 * what was made. The canvas knows clips by hash, so the files of the workspace folder are hashed
 * to find them; the film and the clips are then decoded to small raw pictures and compared by
 * position in time.
 */
import { createHash } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect } from 'vitest'
import { probeVideoFrameMetadata } from '../main/media/probe-media'
import { decodeMedia } from '../main/media/test-media'
import type { Ledger } from '../stand-ins/ledger'
import { readCanvas } from './main-road'

/**
 * The film shows the clip of every shot in the script's order, with sound, each for as long as its shot was planned,
 * although a provider makes nothing shorter than some seconds. Answers the seconds that were made of each.
 */
export async function expectFilm(page: Page, film: string): Promise<number[]> {
  const { rootPath } = await page.evaluate(() => window.tovan!.localStore.getLocalWorkspaceFolder())
  const files = findVideos(rootPath!)
  const { script, videos } = await readCanvas(page)
  const { shots } = script.data.script!
  expect(shots.length).toBeGreaterThan(1)
  // The length planned in the edit wins over the shot's own. If a shot is planned for 3 seconds
  // and its clip was made with 5, the film is checked for 3 and 5 is what is answered.
  const clips = shots.map(({ id, durationSeconds, editorialDurationSeconds = durationSeconds }) => {
    const { videoBlobHash } = videos.find(({ data }) => data.sourceScriptShotId === id)!.data
    return { file: files.get(videoBlobHash!)!, seconds: editorialDurationSeconds! }
  })
  await expectClipsInOrder(film, clips)
  return Promise.all(clips.map(async ({ file }) => Math.round(await readSeconds(file))))
}

/** With own keys: each picture and clip once, and these steps of the text model. */
export function expectCharges(ledger: Ledger, made: { pictures: number; clipSeconds: number[]; textSteps: string[] }) {
  const paid = (unit: 'images' | 'seconds' | 'tokens') => ledger.of({ unit })
  const ascending = (amounts: number[]) => amounts.toSorted((first, second) => first - second)
  // One entry of amount 1 for each picture: three pictures have to give [1, 1, 1], not a single
  // entry of 3.
  expect(paid('images').map(({ amount }) => amount)).toEqual(Array(made.pictures).fill(1))
  // Sorted by number, as the default order compares text and would put 10 before 4.
  expect(ascending(paid('seconds').map(({ amount }) => amount))).toEqual(ascending(made.clipSeconds))
  const steps = paid('tokens').map(({ step }) => step)
  // The order of the steps is free, but a step that was paid twice has to be listed twice.
  expect(steps.toSorted()).toEqual(made.textSteps.toSorted())
}

/** By their hashes. */
function findVideos(folder: string): Map<string, string> {
  const paths = readdirSync(folder, { recursive: true, encoding: 'utf8' }).flatMap((name) =>
    name.endsWith('.mp4') ? join(folder, name) : [],
  )
  // The prefix matches the form in which the canvas stores hashes. Of two files with the same
  // content the later path stays, which makes no difference to the comparison.
  return new Map(paths.map((path) => [`sha256:${createHash('sha256').update(readFileSync(path)).digest('hex')}`, path]))
}

async function expectClipsInOrder(film: string, clips: { file: string; seconds: number }[]) {
  // One picture from 0.3 seconds into each clip is what the film is compared with.
  const pictures = clips.map(({ file }) => decodePictures(file, '-ss', '0.3', '-frames:v', '1'))
  // Decoded once: ffmpeg takes seconds to start on a busy machine.
  const [shownPictures, sound] = [decodePictures(film, '-r', `${FRAME_RATE}`), decodeSound(film)]
  let start = 0
  for (const [index, { seconds }] of clips.entries()) {
    // For a clip that starts at 4 seconds this is frame 43, at byte 43 × 6912 = 297216.
    const frame = Math.round((start + 0.3) * FRAME_RATE) * FRAME_BYTES
    const shown = shownPictures.subarray(frame, frame + FRAME_BYTES)
    // Adds up the differences of all colour levels; the clip with the smallest sum is the one
    // shown. If the film is too short, the slice is empty, the sums are NaN and indexOf gives -1,
    // which fails the check.
    const distances = pictures.map((picture) => picture.reduce((sum, level, at) => sum + Math.abs(level - shown[at]!), 0))
    expect(distances.indexOf(Math.min(...distances)), `the clip at ${start} s`).toBe(index)
    // Half a second of sound, 4000 samples, of which the loudest has to stand out from silence.
    const heard = sound.subarray((start + 0.3) * SOUND_RATE, (start + 0.8) * SOUND_RATE)
    expect(Math.max(...heard), `the sound at ${start} s`).toBeGreaterThan(1000)
    // Moves on by the planned seconds, not by the length of the clip.
    start += seconds
  }
  expect(await readSeconds(film)).toBeCloseTo(start, 0)
}

const FRAME_RATE = 10
/**
 * Three bytes for each pixel of a 64 × 36 picture, 6912 in all. It has to agree with the scale and
 * pixel format in decodePictures.
 */
const FRAME_BYTES = 64 * 36 * 3
const SOUND_RATE = 8000

const readSeconds = async (file: string) => (await probeVideoFrameMetadata(file)).durationSeconds!

const decodePictures = (file: string, ...args: string[]) =>
  decodeMedia(file, ...args, ...'-vf scale=64:36 -pix_fmt rgb24 -f rawvideo'.split(' '))

/**
 * The copy has a buffer of its own that starts at 0. A Buffer can be a view into a larger one, and
 * its .buffer would then bring foreign bytes along.
 */
const decodeSound = (file: string) =>
  new Int16Array(new Uint8Array(decodeMedia(file, ...`-ac 1 -ar ${SOUND_RATE} -f s16le`.split(' '))).buffer)
