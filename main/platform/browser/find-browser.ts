import { accessSync, constants, statSync } from 'node:fs'
import { posix, win32 } from 'node:path'
import { BrowserError } from './browser-error'

interface Machine {
  platform: NodeJS.Platform
  env: NodeJS.ProcessEnv
  isProgram: (path: string) => boolean
}

const thisMachine: Machine = { platform: process.platform, env: process.env, isProgram }

/** Path of an installed Chromium-family browser: the one that is set, else the first on PATH or in the usual places. */
export function findBrowser({ platform, env, isProgram }: Machine = thisMachine): string {
  const chosen = env.TOVAN_BROWSER_PATH?.trim()
  if (chosen) {
    if (isProgram(chosen)) return chosen
    throw new BrowserError('missing', `TOVAN_BROWSER_PATH names no program: ${chosen}`)
  }
  const found = candidates(platform, env).find(isProgram)
  if (found) return found
  throw new BrowserError(
    'missing',
    `TovanStudio shows its window with an installed Chromium, Chrome, Edge or Brave, and none was found. ${INSTALL[platform] ?? INSTALL.linux} If it is installed in an unusual place, set TOVAN_BROWSER_PATH to it.`,
  )
}

const INSTALL: Partial<Record<NodeJS.Platform, string>> = {
  linux: 'Install one, on Debian and Ubuntu with: sudo apt install chromium',
  darwin: 'Install one, with Homebrew: brew install --cask google-chrome',
  win32: 'Install one: winget install Google.Chrome',
}

const COMMANDS = [
  'chromium',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
  'microsoft-edge-stable',
  'brave-browser',
  'chromium-browser',
]
const MAC_APPS = ['Google Chrome', 'Chromium', 'Microsoft Edge', 'Brave Browser']
const WINDOWS_PROGRAMS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Chromium\\Application\\chrome.exe',
  'BraveSoftware\\Brave-Browser\\Application\\brave.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
]

function candidates(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): string[] {
  if (platform === 'win32') {
    const roots = [env.ProgramFiles, env['ProgramFiles(x86)'], env.LOCALAPPDATA].filter((root) => root !== undefined)
    return WINDOWS_PROGRAMS.flatMap((program) => roots.map((root) => win32.join(root, program)))
  }
  const onPath = COMMANDS.flatMap((command) =>
    (env.PATH ?? '').split(':').flatMap((folder) => (folder ? [posix.join(folder, command)] : [])),
  )
  if (platform !== 'darwin') return [...onPath, '/opt/google/chrome/chrome', '/opt/microsoft/msedge/msedge', '/opt/brave.com/brave/brave']
  const folders = ['/Applications', posix.join(env.HOME ?? '/', 'Applications')]
  return [...MAC_APPS.flatMap((app) => folders.map((folder) => `${folder}/${app}.app/Contents/MacOS/${app}`)), ...onPath]
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}
