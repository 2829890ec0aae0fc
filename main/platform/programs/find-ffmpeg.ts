import { FFMPEG, findNeeded, installCommand } from './find-program.mjs'

export function findFfmpeg(): string {
  const path = findNeeded(FFMPEG)
  if (path) return path
  const place = process.env[FFMPEG.setting]?.trim() || 'ffmpeg'
  throw new Error(
    `ffmpeg binary is missing (${place}). Install it with "${installCommand(FFMPEG.packageName)}", or set ${FFMPEG.setting} to the program.`,
  )
}
