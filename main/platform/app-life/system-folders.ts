import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { isAbsolute, join } from 'node:path'

/** Where programs keep their data of the current user; each program has a folder of its own in it. */
export function appDataFolder(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support')
  if (process.platform === 'win32') return process.env.APPDATA ?? join(homedir(), 'AppData', 'Roaming')
  return configFolder()
}

export function downloadsFolder(): string {
  return (process.platform === 'linux' && linuxDownloadsFolder()) || join(homedir(), 'Downloads')
}

/** Linux desktops name the folder in the user's language and note its place in a file. */
function linuxDownloadsFolder(): string | null {
  try {
    const places = readFileSync(join(configFolder(), 'user-dirs.dirs'), 'utf8')
    const place = /^XDG_DOWNLOAD_DIR="(.+)"$/m.exec(places)?.[1]?.replace(/^\$HOME/, homedir())
    return place && isAbsolute(place) ? place : null
  } catch {
    return null
  }
}

function configFolder(): string {
  const configured = process.env.XDG_CONFIG_HOME
  return configured && isAbsolute(configured) ? configured : join(homedir(), '.config')
}
