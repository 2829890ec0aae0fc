import { existsSync, readFileSync } from 'node:fs'
import { isAbsolute, join, resolve } from 'node:path'

interface Options {
  /** The folder that holds the program's package.json. */
  rootFolder: string
  packaged: boolean
  environment?: NodeJS.ProcessEnv
  workingFolder?: string
}

/**
 * Fills the environment from files. What the process was given wins, then the first file that names a variable. Only a
 * development build looks into the working folder: a stranger's folder must not choose programs or addresses for an installed one.
 */
export function loadDesktopEnvFiles({ rootFolder, packaged, environment = process.env, workingFolder = process.cwd() }: Options): void {
  const explicit = [environment.TOVAN_DESKTOP_ENV_FILE, environment.ENV_FILE]
    .map((path) => path?.trim())
    .find((path) => path && (!packaged || isAbsolute(path)))
  if (explicit) {
    loadEnvFile(resolve(workingFolder, explicit), environment)
    return
  }
  const folders = packaged ? [] : [workingFolder, join(workingFolder, 'apps/desktop')]
  folders.push(join(rootFolder, 'dist'), rootFolder)
  const files = new Set(folders.flatMap((folder) => [join(folder, '.env.local'), join(folder, '.env')]))
  for (const file of files) loadEnvFile(file, environment)
}

function loadEnvFile(path: string, environment: NodeJS.ProcessEnv): void {
  if (!existsSync(path)) return
  let text: string
  try {
    text = decodeText(readFileSync(path))
  } catch (error) {
    console.warn(`[TovanStudio][environment] ${path} can't be read.`, error)
    return
  }
  for (const line of text.split(/\r?\n/)) {
    const assignment = parseEnvLine(line)
    if (assignment && environment[assignment.name] === undefined) environment[assignment.name] = assignment.value
  }
  environment.TOVAN_DESKTOP_ENV_FILE ??= path
}

/** PowerShell writes UTF-16 into the file that an output is sent to. */
function decodeText(bytes: Buffer): string {
  const mark = bytes.subarray(0, 2).toString('hex')
  return new TextDecoder(mark === 'fffe' ? 'utf-16le' : mark === 'feff' ? 'utf-16be' : 'utf-8').decode(bytes)
}

export function parseEnvLine(line: string): { name: string; value: string } | null {
  const text = line.trim()
  if (text.startsWith('#')) return null
  const assignment = /^(?:export\s)?\s*([A-Za-z_][A-Za-z0-9_]*)\s*=(.*)$/s.exec(text)
  return assignment && { name: assignment[1]!, value: stripEnvQuotes(assignment[2]!.trim()) }
}

function stripEnvQuotes(value: string): string {
  const quoted = /^(["'])(.*)\1$/s.exec(value)
  return quoted ? quoted[2]! : value
}
