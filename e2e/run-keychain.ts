import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'

/** Takes a step of cleaning up. The last one taken runs first. */
type AtEnd = (step: () => Promise<void>) => void

/**
 * A real, unlocked keychain. Gives the environment with which a program finds it; one that is started
 * again with it finds its keys again. Other systems than Linux always have their own.
 */
export async function runKeychain(atEnd: AtEnd): Promise<Record<string, string>> {
  if (process.platform !== 'linux') return {}
  const home = mkdtempSync(join(tmpdir(), 'tovan-keychain-'))
  atEnd(() => rm(home, { recursive: true, force: true }))
  const bus = { DBUS_SESSION_BUS_ADDRESS: `unix:path=${join(home, 'bus')}` }
  const env = { PATH: process.env.PATH, HOME: home, XDG_RUNTIME_DIR: home, ...bus }

  const daemon = runUntilEnd(
    atEnd,
    'dbus-daemon',
    ['--session', '--nofork', '--print-address', `--address=${bus.DBUS_SESSION_BUS_ADDRESS}`],
    env,
  )
  await once(daemon.stdout, 'data')
  runUntilEnd(atEnd, 'gnome-keyring-daemon', ['--foreground', '--unlock', '--components=secrets'], env).stdin.end('password')
  // Asked too early, the bus would start a locked keychain by itself.
  const question = [
    '--print-reply',
    '--dest=org.freedesktop.DBus',
    '/',
    'org.freedesktop.DBus.NameHasOwner',
    'string:org.freedesktop.secrets',
  ]
  const signal = AbortSignal.timeout(30_000)
  while (!execFileSync('dbus-send', question, { env }).includes('true')) await pause(50, undefined, { signal })
  return bus
}

function runUntilEnd(atEnd: AtEnd, command: string, args: string[], env: NodeJS.ProcessEnv) {
  const program = spawn(command, args, { env, stdio: ['pipe', 'pipe', 'ignore'] })
  const ended = once(program, 'exit')
  atEnd(async () => {
    program.kill()
    await ended
  })
  return program
}
