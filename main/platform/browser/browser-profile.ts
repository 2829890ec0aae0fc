import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

/** Gives a new profile the settings that no switch offers: the browser neither stores passwords nor fills in forms. */
export async function prepareProfile(folder: string): Promise<void> {
  await mkdir(join(folder, 'Default'), { recursive: true })
  const preferences = {
    credentials_enable_service: false,
    profile: { password_manager_enabled: false },
    autofill: { profile_enabled: false, credit_card_enabled: false },
  }
  await writeFile(join(folder, 'Default', 'Preferences'), JSON.stringify(preferences), { flag: 'wx' }).catch((error) => {
    if (error.code !== 'EEXIST') throw error
  })
}
