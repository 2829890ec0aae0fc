/*
 * Cuts a film in the timeline with mouse and keyboard, then compares colours in the preview with
 * those in the exported file. Each clip is a single colour, so one spot at one moment tells which
 * clips are visible there. The table `expected` serves both sides: first the preview canvas is
 * read at each entry, later the film is decoded at the same seconds and places. The edits depend
 * on where earlier ones left the clips, so moving one shifts the positions of those after it.
 */
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { probeVideoFrameMetadata } from '../main/media/probe-media'
import { decodeMedia, makeMedia } from '../main/media/test-media'
import { dropFiles } from './drop-files'
import { clickForNotice } from './generation-steps'
import { newUserDataFolder, startStudio } from './studio'

/** Three seconds of one colour under enough grain for several megabytes, with its index at the end. */
const makeClip = (colour: string, size: string, fps: number) =>
  makeMedia(
    `${colour}.mp4`,
    ...['-f', 'lavfi', '-i', `color=${colour}:s=${size}:r=${fps}:d=3,noise=alls=12:allf=t`, '-f', 'lavfi', '-i', 'sine=d=3'],
    ...['-preset', 'ultrafast', '-pix_fmt', 'yuv420p', '-b:v', '12M'],
  )

/**
 * Names the channels above 60, in the fixed order red, green, blue. An even mix of red and blue,
 * about [127, 0, 127], gives "red+blue", and black gives an empty string. The wide margin absorbs
 * grain and the losses of encoding.
 */
const nameColour = ([red = 0, green = 0, blue = 0]: Iterable<number>) =>
  Object.entries({ red, green, blue })
    .flatMap(([name, level]) => (level > 60 ? name : []))
    .join('+')

/** At a fraction of the width and the height. */
const readPreview = async (page: Page, place = 0.2) =>
  nameColour(
    await page
      .getByRole('img', { name: 'Preview of the film' })
      .evaluate(
        (canvas: HTMLCanvasElement, at) => [...canvas.getContext('2d')!.getImageData(canvas.width * at, canvas.height * at, 1, 1).data],
        place,
      ),
  )

/**
 * Shrinking a patch of 16 × 16 pixels to one evens out the grain, and `rgb24` leaves three bytes
 * for `nameColour`. At a place of 0.2 the patch starts at x 384 of 1,920.
 */
const readFilm = (film: string, seconds: number, place = 0.2) =>
  nameColour(
    decodeMedia(
      film,
      '-ss',
      `${seconds}`,
      '-frames:v',
      '1',
      '-vf',
      `crop=16:16:iw*${place}:ih*${place},scale=1:1`,
      '-pix_fmt',
      'rgb24',
      '-f',
      'rawvideo',
    ),
  )

test('clips are cut into a film, and the export shows what the preview showed', async () => {
  const folder = newUserDataFolder()
  const { page, chooseInDialogs: choose } = await startStudio()
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const timeline = page.getByRole('application', { name: 'Timeline' })
  /** At the zoom level that the timeline opens with. */
  async function pointAt(seconds: number, row: number) {
    // A second is 48 pixels wide and a row 80 high, after an offset of 76 both ways; a negative
    // row means the strip above the rows. Second 3.5 in row 1 lies at x + 244, y + 156.
    const { x, y } = (await timeline.boundingBox())!
    await page.mouse.move(x + 76 + seconds * 48, y + (row < 0 ? 16 : 76 + row * 80), { steps: 4 })
  }
  // Without a second point it presses and releases in the same place, which makes it a click.
  async function drag(from: [number, number], to: [number, number] = from) {
    await pointAt(...from)
    await page.mouse.down()
    await pointAt(...to)
    await page.mouse.up()
  }
  async function enter(label: string, value: string) {
    await page.getByLabel(label).press('Control+a')
    await page.getByLabel(label).pressSequentially(value)
    await page.keyboard.press('Enter')
  }
  await button('New project').click()
  await button('Add a node').click()
  await page.getByRole('dialog').getByRole('button', { name: 'Composition' }).click()
  await button('Open the cutting room').click()
  expect(await button('Export film').isDisabled()).toBe(true)

  choose(makeMedia('damaged.mp4'))
  await clickForNotice(button('Upload video'), 'That file could not be added')
  for (const file of [makeClip('red', '1920x1080', 24), makeClip('blue', '1080x1920', 30)]) {
    choose(file)
    await button('Upload video').click()
    await button('Back from the clip').click()
  }
  await dropFiles(page, [makeMedia('notes.txt'), makeClip('lime', '1280x720', 30)])
  await page.getByText('notes.txt is neither a video nor a sound.').waitFor()
  await button('Back from the clip').click()
  choose(makeMedia('voice.wav', '-f', 'lavfi', '-i', 'sine=f=220:d=2:r=16000,tremolo=f=3:d=1,volume=6'))
  await button('Upload audio').click()
  await button('Back from the clip').click()

  // The third clip becomes a small overlay, the first is shortened, and the second fades in.
  await drag([7.5, 0], [3.5, 1])
  // Half the size, starting halfway across and down, fills the lower right quarter: a place of 0.8
  // hits the overlay and 0.2 misses it.
  await enter('Size', '50')
  await enter('From the left', '50')
  await enter('From the top', '50')
  // Takes hold of the red clip 0.05 seconds, or 2.4 pixels, before its end at 3 and pulls that end
  // back by one second.
  await drag([2.95, 0], [1.95, 0])
  await drag([4, 0])
  await page.getByRole('combobox', { name: 'Transition' }).click()
  await page.getByRole('option', { name: 'Crossfade' }).click()
  await drag([4, 0])
  // Splitting turns four clips into five and deleting leaves four. The undo brings back the
  // deleted half but not the uncut clip, hence five.
  await page.keyboard.press('s')
  await page.keyboard.press('Delete')
  await page.getByText('Clips: 4').waitFor()
  await page.keyboard.press('Control+z')
  await page.getByText('Clips: 5').waitFor()
  await drag([3, 0])

  // 1.75 falls within the crossfade. At 4.75 the blue clip is over while the overlay still runs,
  // so the upper left is black.
  const expected = [
    [1, 0.2, 'red'],
    [1.75, 0.2, 'red+blue'],
    [3, 0.2, 'blue'],
    [3, 0.8, 'green'],
    [4.75, 0.2, ''],
  ] as const
  for (const [seconds, place, colour] of expected) {
    // A click in the strip above the rows moves the preview to that second.
    await drag([seconds, -1])
    await expect.poll(() => readPreview(page, place)).toBe(colour)
  }
  await page.keyboard.press('Home')
  await page.keyboard.press('Space')
  await expect.poll(() => page.getByRole('timer').textContent()).toBe('0:05.00 / 0:05.00')

  // The export goes on when its project is left.
  const film = join(folder, '雨夜.mp4')
  choose(film)
  await button('Export film').click()
  await button('Close the cutting room').click()
  await button('Home').click()
  await page.getByText(`Film saved as ${film}`).waitFor()
  // The red clip has 24 frames a second, so the film doesn't simply take its rate from the first
  // clip.
  expect(await probeVideoFrameMetadata(film)).toMatchObject({ width: 1920, height: 1080, frameRate: 30 })
  expect(expected.map(([seconds, place]) => readFilm(film, seconds, place))).toEqual(expected.map(([, , colour]) => colour))
  await page.getByRole('button', { name: /^Continue/ }).click()
  await button('Open the cutting room').click()
  await page.getByText('Exported', { exact: true }).waitFor()
  await button('Exports').click()
})
