import { once } from 'node:events'
import { lstat } from 'node:fs/promises'
import { resolve } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

/** Failures show within this time; a program that stays open itself runs longer. */
const FAILURE_MS = 2_000

/** Opens a web address in the user's browser. */
export async function openExternal(url: string): Promise<void> {
  const { protocol, href } = new URL(url)
  // Other schemes start any program that has claimed them.
  if (protocol !== 'https:' && protocol !== 'http:') throw new Error('Only web addresses can be opened.')
  await openWithDefault(href)
}

/** Opens a file with the program that the user has chosen for its kind, and a folder in the file manager. */
export async function openPath(path: string): Promise<void> {
  await lstat(path)
  await openWithDefault(resolve(path))
}

async function openWithDefault(target: string): Promise<void> {
  const { default: open } = await import('open')
  const opener = await open(target)
  const ended = opener.exitCode === null ? once(opener, 'exit').then(([code]) => code) : opener.exitCode
  const code = await Promise.race([ended, delay(FAILURE_MS, 0, { ref: false })])
  if (code) throw new Error(`The system found no program to open ${target}.`)
}
