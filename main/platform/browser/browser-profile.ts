import { mkdir, readlink, rm, writeFile } from 'node:fs/promises'
import { hostname } from 'node:os'
import { join } from 'node:path'

/**
 * Makes a profile ready for a browser that nobody else may use it with. A new one gets the settings that no switch offers: the
 * browser stores no passwords, fills in no forms and translates nothing.
 */
export async function prepareProfile(folder: string): Promise<void> {
  await mkdir(join(folder, 'Default'), { recursive: true })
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
