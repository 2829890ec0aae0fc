import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { appDataFolder } from './system-folders'

export interface AppInfo {
  name: string
  version: string
  /** False when the program runs from its source. */
  packaged: boolean
  /** The user's language in the operating system, such as "zh-CN". */
  locale: string
  /** What ships beside the code. */
  resourcesFolder: string
  /** The program's own folder of the current user. */
  userDataFolder: string
}

/** The root folder holds the program's package.json and its resources, in a packaged build as in a source checkout. */
export function readAppInfo(options: { rootFolder: string; packaged: boolean; userDataFolder?: string }): AppInfo {
  const { productName, version } = JSON.parse(readFileSync(join(options.rootFolder, 'package.json'), 'utf8'))
  return {
    name: productName,
    version,
    packaged: options.packaged,
    locale: systemLocale(),
    resourcesFolder: join(options.rootFolder, 'resources'),
    userDataFolder: options.userDataFolder ?? join(appDataFolder(), productName),
  }
}

function systemLocale(): string {
  // Programs that are started from the macOS desktop get no language in their environment.
  if (process.platform === 'darwin') {
    try {
      const languages = execFileSync('/usr/bin/defaults', ['read', '-g', 'AppleLanguages'], { encoding: 'utf8' })
      const first = /"?([A-Za-z][\w-]+)"?/.exec(languages)?.[1]
      if (first) return first
    } catch {
      // The environment decides below.
    }
  }
  // All of them answer the same, and the others need far longer to be made.
  const { locale } = new Intl.PluralRules().resolvedOptions()
  return locale === 'und' ? 'en-US' : locale
}
