import { type ChildProcess, type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import type { Writable } from 'node:stream'

/** Long enough for a program to close its files after it was asked to end. */
const END_GRACE_MS = 1500

const liveGroups = new Set<number>()
const ending = new WeakSet<ChildProcess>()

/** Its input ends with this process, also when that is killed. Then it kills the groups of the last line. */
const GUARD = 'while read -r line; do last=$line; done; for group in $last; do kill -s KILL -- "-$group"; done'
let guardInput: Writable | undefined

/**
 * Starts a program without a shell, as the leader of a process group of its own, so that endProgram reaches
 * everything that it starts in turn. Whatever still runs when this process ends is killed.
 */
export function startProgram(
  file: string,
  args: readonly string[],
  options: { cwd?: string; env?: NodeJS.ProcessEnv } = {},
): ChildProcessWithoutNullStreams {
  const child = spawn(file, args, { ...options, stdio: 'pipe', detached: process.platform !== 'win32', windowsHide: true })
  // A program that ends early, or doesn't read its input, is told by its exit code.
  child.stdin.on('error', () => {})
  const group = child.pid
  if (group && process.platform !== 'win32') {
    liveGroups.add(group)
    tellGuard()
    child.once('exit', () => {
      if (!ending.has(child)) forgetGroup(group)
    })
  }
  return child
}

/** Ends a program with everything that it has started. Resolves once the program itself is gone. */
export async function endProgram(child: ChildProcess): Promise<void> {
  const pid = child.pid
  if (!pid) return
  const gone = child.exitCode === null && child.signalCode === null ? once(child, 'exit') : null
  if (!ending.has(child)) {
    ending.add(child)
    if (process.platform === 'win32') killWindowsTree(child, pid)
    else endGroup(pid)
  }
  await gone
}

function endGroup(group: number): void {
  signalGroup(group, 'SIGTERM')
  setTimeout(() => {
    signalGroup(group, 'SIGKILL')
    forgetGroup(group)
  }, END_GRACE_MS).unref()
}

function forgetGroup(group: number): void {
  liveGroups.delete(group)
  tellGuard()
}

function tellGuard(): void {
  guardInput ??= startGuard()
  guardInput.write(`${[...liveGroups].join(' ')}\n`)
}

function startGuard(): Writable {
  const guard = spawn('/bin/sh', ['-c', GUARD], { cwd: '/', detached: true, stdio: ['pipe', 'ignore', 'ignore'] })
  guard.on('error', (error) => console.warn('[TovanStudio][app] programs may outlive the studio', error))
  guard.stdin.on('error', () => {})
  guard.unref()
  return guard.stdin
}

function killWindowsTree(child: ChildProcess, pid: number): void {
  const taskkill = join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'taskkill.exe')
  spawn(taskkill, ['/PID', String(pid), '/T', '/F'], { stdio: 'ignore', windowsHide: true })
    .once('error', () => child.kill())
    .once('exit', (code) => {
      if (code !== 0) child.kill()
    })
}

function signalGroup(group: number, signal: NodeJS.Signals): void {
  try {
    process.kill(-group, signal)
  } catch {
    // The group has ended by itself.
  }
}
