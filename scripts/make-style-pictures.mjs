// Draws the covers of the style presets, and an example of each selectable style:
//
//   node scripts/make-style-pictures.mjs [part of a file's name...]
//   node scripts/list-style-images.mjs
//
// It needs Chromium, whose graphics follow the light through a few small places and then paint what it shows in the medium of
// each style. All of them take about an hour. Nothing of this is needed to build or run the program.
import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { chromium } from 'playwright'
import sharp from 'sharp'
import { drawPicture } from './style-pictures/draw-picture.mjs'
import { STYLES } from './style-pictures/styles.mjs'

const root = join(import.meta.dirname, '..')
const onPath = process.env.PATH.split(delimiter).flatMap((folder) => ['chromium', 'google-chrome'].map((name) => join(folder, name)))
const executablePath = process.env.TOVAN_BROWSER_PATH ?? onPath.find((path) => existsSync(path))

const wanted = process.argv.slice(2)
const browser = await chromium.launch({ executablePath, args: ['--enable-unsafe-swiftshader', '--disable-gpu-watchdog'] })
for (const [id, style] of Object.entries(STYLES)) {
  await draw(style, 'upright', 600, 800, `style-presets/${id}.webp`)
  if (style.example) await draw(style, 'wide', 512, 384, `style-anchors/${id}/01.webp`)
}
await browser.close()

async function draw(style, kind, width, height, name) {
  if (wanted.length > 0 && !wanted.some((part) => name.includes(part))) return
  const page = await browser.newPage()
  await page.addScriptTag({ content: readFileSync(join(import.meta.dirname, 'style-pictures/studio.js'), 'utf8') })
  const picture = await drawPicture(page, style, kind, width, height)
  await page.close()
  const path = join(root, 'renderer', name)
  mkdirSync(dirname(path), { recursive: true })
  const { size } = await sharp(picture)
    .resize(width, height)
    .webp(style.look === 'pixels' ? { lossless: true } : { quality: 86, effort: 6 })
    .toFile(path)
  console.log(`${name}: ${Math.round(size / 1024)} KB`)
}
