import { readdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import { delimiter, isAbsolute, join } from 'node:path'

/**
 * Where the command-line tools of AI agents are looked for. A program that was started from the desktop lacks the folders that
 * package managers add to a terminal's PATH. `TOVAN_AGENT_SEARCH_PATH` replaces them all.
 */
export async function agentProgramFolders(env: NodeJS.ProcessEnv = process.env): Promise<string[]> {
  // A relative entry would run whatever lies in the working folder.
  const listed = (list = '') => list.split(delimiter).filter((folder) => isAbsolute(folder))
  if (env.TOVAN_AGENT_SEARCH_PATH !== undefined) return listed(env.TOVAN_AGENT_SEARCH_PATH)
  const home = homedir()
  const nodeVersions = join(home, '.nvm', 'versions', 'node')
  const versions = await readdir(nodeVersions).catch((): string[] => [])
  return [
    ...listed(env.PATH),
    join(home, '.local', 'bin'),
    join(home, '.npm-global', 'bin'),
    '/opt/homebrew/bin',
    '/usr/local/bin',
    ...versions
      .toSorted()
      .toReversed()
      .map((version) => join(nodeVersions, version, 'bin')),
  ]
}
