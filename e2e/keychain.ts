import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'

/** For a program that finds no keychain, whatever the desktop of whoever runs the tests has. */
export const NO_KEYCHAIN = { DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nonexistent' }

/**
 * A real, unlocked keychain that goes with the test. Gives the environment with which a program finds it; one that is started
 * again with it finds its keys again. Other systems than Linux always have their own.
 */
export async function startKeychain(): Promise<Record<string, string>> {
  if (process.platform !== 'linux') return {}
  const home = mkdtempSync(join(tmpdir(), 'tovan-keychain-'))
  onTestFinished(() => rm(home, { recursive: true, force: true }))
  const bus = { DBUS_SESSION_BUS_ADDRESS: `unix:path=${join(home, 'bus')}` }
  const env = { PATH: process.env.PATH, HOME: home, XDG_RUNTIME_DIR: home, ...bus }

  const daemon = runUntilTestEnds(
    'dbus-daemon',
    ['--session', '--nofork', '--print-address', `--address=${bus.DBUS_SESSION_BUS_ADDRESS}`],
    env,
  )
  await once(daemon.stdout, 'data')
  runUntilTestEnds('gnome-keyring-daemon', ['--foreground', '--unlock', '--components=secrets'], env).stdin.end('password')
  // Asked too early, the bus would start a locked keychain by itself.
  const question = [
    '--print-reply',
    '--dest=org.freedesktop.DBus',
    '/',
    'org.freedesktop.DBus.NameHasOwner',
    'string:org.freedesktop.secrets',
  ]
  await vi.waitUntil(() => execFileSync('dbus-send', question, { env }).includes('true'), { timeout: 30_000 })
  return bus
}

function runUntilTestEnds(command: string, args: string[], env: NodeJS.ProcessEnv) {
  const program = spawn(command, args, { env, stdio: ['pipe', 'pipe', 'ignore'] })
  const ended = once(program, 'exit')
  onTestFinished(async () => {
    program.kill()
    await ended
  })
  return program
}
