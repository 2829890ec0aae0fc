// Finds the programs of the machine that the studio needs, before any package is installed.
import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'

const home = process.env.HOME ?? ''
const windowsRoots = [process.env.PROGRAMFILES, process.env['PROGRAMFILES(X86)'], process.env.LOCALAPPDATA].filter(Boolean)
const macApps = ['/Applications', join(home, 'Applications')]

const BROWSERS = {
  linux: [],
  darwin: macApps.flatMap((folder) => [
    join(folder, 'Google Chrome.app/Contents/MacOS/Google Chrome'),
    join(folder, 'Chromium.app/Contents/MacOS/Chromium'),
    join(folder, 'Microsoft Edge.app/Contents/MacOS/Microsoft Edge'),
    join(folder, 'Brave Browser.app/Contents/MacOS/Brave Browser'),
  ]),
  win32: windowsRoots.flatMap((folder) => [
    join(folder, 'Google/Chrome/Application/chrome.exe'),
    join(folder, 'Chromium/Application/chrome.exe'),
    join(folder, 'Microsoft/Edge/Application/msedge.exe'),
    join(folder, 'BraveSoftware/Brave-Browser/Application/brave.exe'),
  ]),
}

const PROGRAMS = [
  {
    name: 'a Chromium-family browser',
    setting: 'TOVAN_BROWSER_PATH',
    commands: ['chromium', 'google-chrome', 'google-chrome-stable', 'chromium-browser', 'microsoft-edge', 'brave-browser'],
    places: BROWSERS[process.platform] ?? [],
    packages: { apt: ['chromium'], brew: ['--cask', 'chromium'], winget: 'Google.Chrome' },
  },
  {
    name: 'ffmpeg',
    setting: 'TOVAN_FFMPEG_PATH',
    commands: ['ffmpeg'],
    places: ['/opt/homebrew/bin/ffmpeg', '/usr/local/bin/ffmpeg'],
    packages: { apt: ['ffmpeg'], brew: ['ffmpeg'], winget: 'Gyan.FFmpeg' },
  },
]

// The tests open real windows on a display of their own.
const VIRTUAL_DISPLAY = { name: 'a virtual display', commands: ['xvfb-run'], places: [], packages: { apt: ['xvfb', 'xauth'] } }

export function findProgram({ setting, commands, places }) {
  const chosen = setting && process.env[setting]
  if (chosen) return existsSync(chosen) ? chosen : undefined
  const endings = process.platform === 'win32' ? ['.exe', '.cmd', ''] : ['']
  const onPath = (process.env.PATH ?? '')
    .split(delimiter)
    .filter(Boolean)
    .flatMap((folder) => commands.flatMap((command) => endings.map((ending) => join(folder, command + ending))))
  return [...onPath, ...places].find((path) => existsSync(path))
}

export const findBrowser = () => findProgram(PROGRAMS[0])

export function requirePrograms({ tests }) {
  const wanted = tests && process.platform === 'linux' ? [...PROGRAMS, VIRTUAL_DISPLAY] : PROGRAMS
  const missing = wanted.filter((program) => !findProgram(program))
  if (missing.length === 0) return
  const names = missing.map(({ name }) => name).join(' and ')
  const aptPackages = missing.flatMap(({ packages }) => packages.apt)
  if (process.getuid?.() === 0 && isDebian()) {
    console.log(`Installing ${aptPackages.join(', ')}`)
    const quiet = { stdio: ['ignore', 'ignore', 'inherit'], env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } }
    spawnSync('apt-get', ['update', '-q'], quiet)
    spawnSync('apt-get', ['install', '-qy', '--no-install-recommends', ...aptPackages], quiet)
    if (missing.every((program) => findProgram(program))) return
  }
  console.error(`TovanStudio needs ${names}. Install it with:\n\n    ${installCommand(missing, aptPackages)}\n`)
  const settings = missing.flatMap(({ setting }) => setting ?? [])
  if (settings.length > 0) console.error(`If it is installed elsewhere, name its path in ${settings.join(' or ')}.`)
  process.exit(1)
}

function installCommand(missing, aptPackages) {
  if (process.platform === 'darwin') return missing.map(({ packages }) => `brew install ${packages.brew.join(' ')}`).join(' && ')
  if (process.platform === 'win32') return missing.map(({ packages }) => `winget install ${packages.winget}`).join(' ; ')
  return `sudo apt-get install ${aptPackages.join(' ')}`
}

function isDebian() {
  try {
    return /^ID(_LIKE)?=.*debian/m.test(readFileSync('/etc/os-release', 'utf8'))
  } catch {
    return false
  }
}
