import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { release } from 'node:os'
import { join } from 'node:path'
import { codedUpdateError } from './coded-update-error'

export type UpdateTarget = 'windows-x64' | 'linux-x64' | 'macos-arm64' | 'macos-x64'

/** Null where no packages are made for the machine. */
export function resolveDesktopUpdateTargetForRuntime(platform: string, arch: string, translated: boolean): UpdateTarget | null {
  if (platform === 'darwin' && (arch === 'arm64' || translated)) return 'macos-arm64'
  if (arch !== 'x64') return null
  if (platform === 'darwin') return 'macos-x64'
  if (platform === 'win32') return 'windows-x64'
  return platform === 'linux' ? 'linux-x64' : null
}

export function resolveDesktopUpdateTarget(): UpdateTarget {
  const { platform, arch } = process
  const target = resolveDesktopUpdateTargetForRuntime(platform, arch, runningUnderARM64Translation())
  if (!target) throw codedUpdateError(`Automatic updates are unsupported on ${platform}/${arch}.`, 'UPDATE_UNSUPPORTED_PLATFORM')
  return target
}

/** On Linux only an installation from the maker's package can be replaced by the next one. */
export function isSupportedPlatform(resourcesFolder: string): boolean {
  const { platform, arch } = process
  if (!resolveDesktopUpdateTargetForRuntime(platform, arch, runningUnderARM64Translation())) return false
  if (platform !== 'linux') return true
  try {
    return readFileSync(join(resourcesFolder, 'package-type'), 'utf8').trim() === 'deb'
  } catch {
    return false
  }
}

/** True for the program for Intel processors on a Mac with another one. */
export function runningUnderARM64Translation(): boolean {
  if (process.platform !== 'darwin' || process.arch !== 'x64') return false
  // Without an answer on Macs that know no translation.
  return execFileSync('/usr/sbin/sysctl', ['-in', 'sysctl.proc_translated'], { encoding: 'utf8' }).trim() === '1'
}

/** The release of macOS or Windows; on Linux that of the kernel. */
export function systemVersion(): string {
  // Node gives the number of macOS's kernel.
  if (process.platform === 'darwin') return execFileSync('/usr/bin/sw_vers', ['-productVersion'], { encoding: 'utf8' }).trim()
  return release()
}
