import { access, constants, readFile, stat } from 'node:fs/promises'
import { platformPath } from '../../../platform/programs'

export interface ResolvedAgentCommand {
  /** Absent when nothing was found that starts without a shell. */
  executable?: string
  args?: string[]
  installed: boolean
}

export interface CommandFileSystem {
  /** A script only has to exist. */
  usable(file: string, isScript?: boolean): Promise<boolean>
  launcher(file: string): Promise<string | undefined>
}

export const SHELL_LAUNCHER = /\.(cmd|bat|ps1)$/i
const MAX_LAUNCHER_BYTES = 64_000

/** Finds what to start for a command. A package manager's .cmd is never run: the Node script behind it is. */
export async function resolveAgentCommand(
  command: string,
  args: readonly string[],
  directories: readonly string[],
  platform = process.platform,
  files = commandFileSystem(platform),
): Promise<ResolvedAgentCommand> {
  const path = platformPath(platform)
  const names = platform === 'win32' && !path.extname(command) ? [`${command}.exe`, `${command}.cmd`, command] : [command]
  const searched = /^[\w.-]+$/.test(command) ? directories.flatMap((folder) => names.map((name) => path.join(folder, name))) : []
  let installed = false
  for (const file of path.isAbsolute(command) ? names : searched) {
    if (!(await files.usable(file))) continue
    // Beside each .cmd, npm puts a script for Unix shells, which Windows can't start.
    const isUnixTwin = platform === 'win32' && !path.extname(file) && (await files.usable(`${file}.cmd`))
    installed = true
    if (isUnixTwin) continue
    if (!SHELL_LAUNCHER.test(file)) return { executable: file, args: [...args], installed }
    const target = /\.cmd$/i.test(file) ? nodeShimTarget((await files.launcher(file)) ?? '') : undefined
    const folder = path.dirname(file)
    const script = target && path.resolve(folder, target)
    if (!script || !(await files.usable(script, true))) continue
    const node = await resolveAgentCommand('node.exe', [script, ...args], [folder, ...directories], platform, files)
    if (node.executable) return node
  }
  return { installed }
}

/** The one script that a .cmd hands its arguments to, relative to the .cmd. */
function nodeShimTarget(contents: string): string | undefined {
  const found = contents.matchAll(/"%~?dp0%?[\\/]([^"\r\n]+\.[cm]?js)"\s+%\*/gi)
  const [target, ...others] = new Set([...found].map(([, script]) => script))
  return target && others.length === 0 && !/[<>|&^%!]/.test(target) ? target : undefined
}

function commandFileSystem(platform: NodeJS.Platform): CommandFileSystem {
  return {
    async usable(file, isScript = false) {
      try {
        await access(file, isScript || platform === 'win32' ? constants.F_OK : constants.X_OK)
        return (await stat(file)).isFile()
      } catch {
        return false
      }
    },
    launcher: (file) =>
      stat(file)
        .then(({ size }) => (size <= MAX_LAUNCHER_BYTES ? readFile(file, 'utf8') : undefined))
        .catch(() => undefined),
  }
}
