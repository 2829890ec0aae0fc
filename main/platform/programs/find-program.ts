import { accessSync, constants, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, isAbsolute, join } from 'node:path'

/**
 * The whole path of a program that is installed on this machine, or null. A configured path wins when a program is there.
 * Launch scripts (.cmd, .bat) aren't found on Windows: only a shell can run them.
 */
export function findProgram(name: string, configuredPath?: string): string | null {
  const configured = configuredPath?.trim()
  if (configured && isProgram(configured)) return configured
  const file = process.platform === 'win32' ? `${name}.exe` : name
  return (
    programFolders()
      .map((folder) => join(folder, file))
      .find(isProgram) ?? null
  )
}

/** Programs started from the desktop often get a shorter PATH than those started in a terminal. */
function programFolders(): string[] {
  const home = homedir()
  const usual: Partial<Record<NodeJS.Platform, string[]>> = {
    darwin: ['/opt/homebrew/bin', '/usr/local/bin', '/opt/local/bin', '/usr/bin'],
    win32: [
      join(process.env.LOCALAPPDATA ?? join(home, 'AppData', 'Local'), 'Microsoft', 'WinGet', 'Links'),
      join(process.env.ProgramData ?? 'C:\\ProgramData', 'chocolatey', 'bin'),
      join(home, 'scoop', 'shims'),
    ],
  }
  // A relative entry would run whatever lies in the working folder.
  const onPath = (process.env.PATH ?? '').split(delimiter).filter(isAbsolute)
  return [...onPath, ...(usual[process.platform] ?? ['/usr/local/bin', '/usr/bin', '/bin', join(home, '.local', 'bin'), '/snap/bin'])]
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}
