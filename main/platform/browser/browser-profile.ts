import { mkdir, readlink, rm, rmdir, writeFile } from 'node:fs/promises'
import { hostname } from 'node:os'
import { dirname, join } from 'node:path'
import { isProgramRunning } from '../programs'

/** The browser keeps them for an upload that never happens. */
const METRICS = 'BrowserMetrics'

/**
 * Makes a profile ready for a browser that nobody else may use it with. A new one gets the settings that no switch offers: the
 * browser stores no passwords, fills in no forms and translates nothing.
 */
export async function prepareProfile(folder: string): Promise<void> {
  await mkdir(join(folder, 'Default'), { recursive: true })
  await Promise.all([removeSocketFolder(folder), removeLeftover(join(folder, METRICS))])
  await removeForeignLock(join(folder, 'SingletonLock'))
  const preferences = {
    credentials_enable_service: false,
    profile: { password_manager_enabled: false },
    translate: { enabled: false },
    autofill: { profile_enabled: false, credit_card_enabled: false },
  }
  await writeFile(join(folder, 'Default', 'Preferences'), JSON.stringify(preferences), { flag: 'wx' }).catch((error) => {
    if (error.code !== 'EEXIST') throw error
  })
}

/**
 * What a browser that was killed leaves behind names its computer and its process. Once the computer has another name, the next
 * browser would ask the user about a browser on another computer.
 */
async function removeForeignLock(path: string): Promise<void> {
  const holder = await readlink(path).catch(() => null)
  if (holder !== null && holder.replace(/-\d+$/, '') !== hostname()) await rm(path, { force: true })
}

/** A browser that was killed leaves the temporary folder of its socket. */
async function removeSocketFolder(profile: string): Promise<void> {
  const [socket, holder] = await Promise.all(
    ['SingletonSocket', 'SingletonLock'].map((name) => readlink(join(profile, name)).catch(() => '')),
  )
  if (!socket || isProgramRunning(Number(holder?.split('-').at(-1)))) return
  const folder = dirname(socket)
  await Promise.all(['SingletonSocket', 'SingletonCookie'].map((name) => removeLeftover(join(folder, name))))
  await rmdir(folder).catch(() => {})
}

/** What can't be removed now waits for the next start. */
const removeLeftover = (path: string) => rm(path, { recursive: true, force: true }).catch(() => {})
