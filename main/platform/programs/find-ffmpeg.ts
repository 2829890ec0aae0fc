import { findProgram } from './find-program'
import { installCommand } from './install-command'

/** Looks afresh at each call, so that an ffmpeg installed meanwhile is found without a restart. */
export function findFfmpeg(): string {
  const configured = process.env.TOVAN_FFMPEG_PATH?.trim()
  const path = findProgram('ffmpeg', configured)
  if (path) return path
  const command = installCommand(process.platform === 'win32' ? 'Gyan.FFmpeg' : 'ffmpeg')
  throw new Error(
    `ffmpeg binary is missing (${configured || 'ffmpeg'}). Install it with "${command}", or set TOVAN_FFMPEG_PATH to the program.`,
  )
}
