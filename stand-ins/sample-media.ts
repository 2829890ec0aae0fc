import { createHash } from 'node:crypto'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { cutText } from '#schema/record-reading'
import { runFfmpeg } from '../main/media/run-ffmpeg'
import { bringOnWaitingPictures } from '../main/platform/waiting-pictures'

bringOnWaitingPictures()

/** Drawn into every result: the numbers in the captions begin anew with each start, and the studio keeps one record of each file's making. */
const STARTED_AT = new Date().toISOString()

export interface SamplePicture {
  width: number
  height: number
  /** Written large in the middle. */
  label: string
  /** Written small below it. Label and caption decide the colour. */
  caption?: string
  format?: 'png' | 'jpeg' | 'webp'
  /** Leaves the sky out. */
  isCutOut?: boolean
}

export interface SampleClip extends Omit<SamplePicture, 'format' | 'isCutOut'> {
  seconds: number
  hasSound?: boolean
  /** H.265 with 10 bits, which few browsers play. */
  isHevc?: boolean
}

/**
 * What a result is labelled with. A clip shows the first words of its prompt's action, by which a film's order can be seen: orders arrive
 * in any. The number in the caption makes every result another one.
 */
export function wordResult(prompt: string, serial: number, noun: string): Pick<SamplePicture, 'label'> & { caption: string } {
  const names = new Map(Array.from(prompt.matchAll(/^(@Image\d+)=\S+? ?["“](.+?)["”]/gmu), ([, mark, name]) => [mark, name]))
  const action = /^(?:画面|Frame)[:：] *(.+)$/mu.exec(prompt)?.[1]?.replace(/@Image\d+/gu, (mark) => names.get(mark) ?? '')
  const shot = /(?:shot|scene|镜头|分镜|ショット)\s*#?(\d+)/iu.exec(prompt)?.[1]
  const opening = action && cutText(action.split(/[，、。,.;；]/u)[0] ?? '', /\p{Script=Latin}/u.test(action) ? 28 : 14)
  return { label: opening || (shot ? `Shot ${shot}` : `${noun} ${serial}`), caption: `${serial} · ${(action ?? prompt).slice(0, 36)}` }
}

export function makeSamplePicture({ width, height, label, caption = '', format = 'png', isCutOut }: SamplePicture): Promise<Buffer> {
  const hue = shade(label + caption, 360)
  const unit = Math.min(width, height) / 100
  const fitting = width / unit / (label.replace(/[^\p{ASCII}]/gu, '..').length * 0.62)
  const text = (words: string, y: number, size: number) =>
    `<text x="50%" y="${y}%" font-size="${size * unit}" font-family="sans-serif" text-anchor="middle" fill="#fff">${escapeXml(words)}</text>`
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">
    <linearGradient id="sky" x2="0" y2="1"><stop stop-color="hsl(${hue},55%,22%)"/><stop offset="1" stop-color="hsl(${hue + 50},60%,52%)"/></linearGradient>
    ${isCutOut ? '' : '<rect width="100%" height="100%" fill="url(#sky)"/>'}
    <circle cx="50%" cy="45%" r="${34 * unit}" fill="hsl(${hue},45%,32%)"/>
    ${text(label, 50, Math.min(15, fitting))}${text(caption, 88, 4)}${text(STARTED_AT, 94, 3)}
  </svg>`
  return sharp(Buffer.from(svg)).toFormat(format).toBuffer()
}

/** H.264 at 24 frames and half a megabyte a second, with AAC sound. A bar crosses it in the course of the clip. */
export function makeSampleClip({ seconds, hasSound = true, isHevc = false, ...picture }: SampleClip): Promise<Buffer> {
  return encode('clip.mp4', async (folder) => {
    const still = join(folder, 'still.png')
    await writeFile(still, await makeSamplePicture(picture))
    const video = `[0]format=yuv420p,loop=-1:1,fps=24[still];color=white:8x${picture.height}:24[bar];[still][bar]overlay=x=W*t/${seconds}`
    const sound = hasSound ? tone(picture.label) : []
    const encoding = isHevc
      ? '-c:v libx265 -preset ultrafast -x265-params log-level=error:pools=2 -pix_fmt yuv420p10le -tag:v hvc1 -b:v 4M -c:a aac'
      : '-c:v libx264 -preset ultrafast -threads 2 -g 48 -b:v 4M -maxrate 4M -bufsize 1M -x264-params nal-hrd=cbr -c:a aac'
    return ['-i', still, ...sound, '-filter_complex', video, '-t', String(seconds), ...encoding.split(' '), '-movflags', '+faststart']
  })
}

/** A tone whose pitch follows from the name. */
export function makeSampleVoice({ name, seconds, format = 'wav' }: { name: string; seconds: number; format?: 'wav' | 'mp3' }) {
  return encode(`voice.${format}`, async () => [...tone(name), '-t', String(seconds)])
}

function tone(name: string): string[] {
  return ['-f', 'lavfi', '-i', `sine=frequency=${220 + shade(name, 440)}:beep_factor=2`]
}

async function encode(fileName: string, prepare: (folder: string) => Promise<string[]>): Promise<Buffer> {
  const folder = await mkdtemp(join(tmpdir(), 'tovan-sample-'))
  try {
    const { code, text } = await runFfmpeg([...(await prepare(folder)), join(folder, fileName)])
    if (code !== 0) throw new Error(`ffmpeg could not make ${fileName}: ${text.slice(-500)}`)
    return await readFile(join(folder, fileName))
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

function shade(text: string, count: number): number {
  return createHash('sha256').update(text).digest().readUInt16BE() % count
}

function escapeXml(text: string): string {
  return text.replace(/[\p{Cc}\p{Cs}]/gu, ' ').replace(/[<>&]/g, (sign) => `&#${sign.charCodeAt(0)};`)
}
