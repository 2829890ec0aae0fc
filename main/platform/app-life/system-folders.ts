import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { isAbsolute, join } from 'node:path'
import { runPowerShell } from '../programs'

/** Where programs keep their data of the current user; each program has a folder of its own in it. */
export function appDataFolder(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support')
  if (process.platform === 'win32') return process.env.APPDATA ?? join(homedir(), 'AppData', 'Roaming')
  return configFolder()
}

export function downloadsFolder(): string {
  return (process.platform === 'linux' && linuxFolder('DOWNLOAD')) || join(homedir(), 'Downloads')
}

/** As they are called in English, with their names in the list of a Linux desktop and in Windows. */
const USER_FOLDERS = new Map([
  ['desktop', ['DESKTOP', 'Desktop']],
  ['documents', ['DOCUMENTS', 'MyDocuments']],
  ['downloads', ['DOWNLOAD', '']],
  ['movies', ['VIDEOS', 'MyVideos']],
  ['videos', ['VIDEOS', 'MyVideos']],
  ['pictures', ['PICTURES', 'MyPictures']],
])

/** The place that a path like "~/Desktop/film.mp4" means. Linux has such folders in the user's language, and Windows may have moved them. */
export async function expandHomePath(path: string): Promise<string> {
  if (!/^~[\\/]/.test(path)) return path
  const [first = '', ...rest] = path.slice(2).split(/[\\/]/)
  const [inLinux = '', inWindows = ''] = (rest.length > 0 && USER_FOLDERS.get(first.toLowerCase())) || []
  const folder =
    process.platform === 'win32'
      ? inWindows && (await windowsFolder(inWindows))
      : process.platform === 'linux' && inLinux && linuxFolder(inLinux)
  return join(folder || join(homedir(), first), ...rest)
}

async function windowsFolder(name: string): Promise<string> {
  const asked = runPowerShell(`[Environment]::GetFolderPath('${name}')`, { limitMs: 10_000 })
  return asked.then(({ stdout }) => stdout.trim()).catch(() => '')
}

/** Linux desktops name the folder in the user's language and note its place in a file. */
function linuxFolder(name: string): string | null {
  try {
    const places = readFileSync(join(configFolder(), 'user-dirs.dirs'), 'utf8')
    const place = new RegExp(`^XDG_${name}_DIR="(.+)"$`, 'm').exec(places)?.[1]?.replace(/^\$HOME/, homedir())
    return place && isAbsolute(place) ? place : null
  } catch {
    return null
  }
}

function configFolder(): string {
  const configured = process.env.XDG_CONFIG_HOME
  return configured && isAbsolute(configured) ? configured : join(homedir(), '.config')
}
