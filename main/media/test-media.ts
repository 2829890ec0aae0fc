import { execFileSync } from 'node:child_process'
import { mkdtempSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { findFfmpeg } from '../platform/programs'

/** A file that ffmpeg makes with these arguments, or an empty one. It goes with the test. */
export function makeMedia(name: string, ...args: string[]): string {
  const folder = mkdtempSync(join(tmpdir(), 'tovan-media-'))
  // Windows keeps a folder while one of its files is still open.
  onTestFinished(() => rm(folder, { recursive: true, maxRetries: 20, retryDelay: 50 }))
  const path = join(folder, name)
  if (args.length > 0) execFileSync(findFfmpeg(), ['-loglevel', 'error', ...args, path])
  else writeFileSync(path, '')
  return path
}

/** What ffmpeg writes when it decodes a file with these arguments. */
export function decodeMedia(filePath: string, ...args: string[]): Buffer {
  return execFileSync(findFfmpeg(), ['-loglevel', 'error', '-i', filePath, ...args, '-'], { maxBuffer: 1 << 28 })
}
