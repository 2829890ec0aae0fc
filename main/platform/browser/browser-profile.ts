import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

/** Gives a new profile the settings that no switch offers: the browser stores no passwords, fills in no forms and translates nothing. */
export async function prepareProfile(folder: string): Promise<void> {
  await mkdir(join(folder, 'Default'), { recursive: true })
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
