import { readdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import { posix, win32 } from 'node:path'

/** Each is this machine's unless given, so that any platform's rules can be tried on any other. */
export interface AgentSearchOptions {
  platform?: NodeJS.Platform
  env?: NodeJS.ProcessEnv
  home?: string
  /** Searched in place of all others. */
  directories?: readonly string[]
}

/** A folder of version folders, and where the programs lie in each. */
type VersionRoot = [root: string, suffix: string]

const VERSIONS_PER_ROOT = 32

export function platformPath(platform: NodeJS.Platform) {
  return platform === 'win32' ? win32 : posix
}

function environmentValue(env: NodeJS.ProcessEnv, name: string, platform: NodeJS.Platform): string | undefined {
  if (platform !== 'win32') return env[name]
  return Object.entries(env).find(([key]) => key.toLowerCase() === name.toLowerCase())?.[1]
}

/**
 * Where the command-line tools of AI agents are looked for. A program that was started from the desktop lacks the folders that
 * package managers add to a terminal's PATH. `TOVAN_AGENT_SEARCH_PATH` replaces them all.
 */
export async function agentSearchPaths(options: AgentSearchOptions = {}): Promise<string[]> {
  const { platform = process.platform, env = process.env, home = homedir() } = options
  const path = platformPath(platform)
  const listed = (name: string) =>
    environmentValue(env, name, platform)
      ?.split(path.delimiter)
      .map((entry) => entry.replace(/^"(.*)"$/, '$1'))
  let folders = options.directories ?? listed('TOVAN_AGENT_SEARCH_PATH')
  if (!folders) {
    const { usual, versionRoots } = installationPlaces(platform, env, home)
    const versions = await Promise.all(versionRoots.filter(([root]) => path.isAbsolute(root)).map((root) => listVersions(root, platform)))
    folders = [...(listed('PATH') ?? []), ...usual, ...versions.flat()]
  }
  const seen = new Set<string>()
  return folders.filter((folder) => {
    const key = platform === 'win32' ? folder.toLowerCase() : folder
    // A relative entry would run whatever lies in the working folder.
    return path.isAbsolute(folder) && !seen.has(key) && seen.add(key)
  })
}

function installationPlaces(platform: NodeJS.Platform, env: NodeJS.ProcessEnv, home: string) {
  const under = (root: string, path: string) => root && platformPath(platform).join(root, path)
  const atHome = (path: string) => under(home, path)
  const setting = (name: string, inHome?: string) => environmentValue(env, name, platform) || (inHome ? atHome(inHome) : '')
  const [isWindows, isMac] = [platform === 'win32', platform === 'darwin']
  const bin = isWindows ? '' : 'bin'
  const [mise, asdf] = [setting('MISE_DATA_DIR', '.local/share/mise'), setting('ASDF_DATA_DIR', '.asdf')]
  const appData = setting('APPDATA', 'AppData/Roaming')
  const bundles = [atHome('Applications'), '/Applications'].flatMap((folder) =>
    ['Codex', 'ChatGPT'].map((app) => under(folder, `${app}.app/Contents/Resources`)),
  )
  const onWindows = [
    under(appData, 'npm'),
    under(setting('LOCALAPPDATA', 'AppData/Local'), 'pnpm'),
    under(setting('ProgramFiles'), 'nodejs'),
    atHome('scoop/shims'),
  ]
  const onMac = ['/opt/homebrew/bin', atHome('Library/pnpm'), ...bundles]
  const elsewhere = ['/usr/local/bin', '/usr/bin', '/bin', ...(isMac ? onMac : [atHome('.local/share/pnpm')])]
  const usual = [
    under(setting('VOLTA_HOME', '.volta'), 'bin'),
    setting('PNPM_HOME'),
    setting('NVM_SYMLINK'),
    under(setting('npm_config_prefix'), bin),
    ...['.local/bin', isWindows ? '.npm-global' : '.npm-global/bin', '.bun/bin', '.opencode/bin'].map(atHome),
    under(mise, 'shims'),
    under(asdf, 'shims'),
    ...(isWindows ? onWindows : elsewhere),
  ]
  const fnm = setting('FNM_DIR') || under(isWindows ? appData : atHome(isMac ? 'Library/Application Support' : '.local/share'), 'fnm')
  const versionRoots: VersionRoot[] = [
    [isWindows ? setting('NVM_HOME', 'AppData/Roaming/nvm') : under(setting('NVM_DIR', '.nvm'), 'versions/node'), bin],
    [under(fnm, 'node-versions'), under('installation', bin)],
    [under(asdf, 'installs/nodejs'), 'bin'],
    [under(mise, 'installs/node'), bin],
  ]
  return { usual, versionRoots }
}

/** The newest first. */
async function listVersions([root, suffix]: VersionRoot, platform: NodeJS.Platform): Promise<string[]> {
  const entries = await readdir(root, { withFileTypes: true }).catch(() => [])
  return entries
    .filter((entry) => entry.isDirectory() || entry.isSymbolicLink())
    .sort((a, b) => b.name.localeCompare(a.name, 'en', { numeric: true }))
    .slice(0, VERSIONS_PER_ROOT)
    .map(({ name }) => platformPath(platform).join(root, name, suffix))
}
