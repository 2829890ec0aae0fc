import type { AccountUser } from '#bridge/auth'
import { readString } from '#schema/record-reading'
import type { SecretFile } from './secret-file'

/** Null when there is none. One whose token can't be decrypted is of no use any more, and is deleted. */
export async function readStoredSession(file: SecretFile): Promise<{ token: string; user: AccountUser } | null> {
  const stored = await file.read().catch(() => null)
  if (stored?.version !== 1) return null
  const { encryptedToken, baseUrl, user } = stored
  if (typeof encryptedToken !== 'string' || typeof baseUrl !== 'string' || !readString(user, 'id')) return null
  try {
    return { token: await file.decrypt(encryptedToken), user: user as AccountUser }
  } catch {
    await clearStoredSession(file)
    return null
  }
}

/** Without secure storage nothing is written: the session lasts for this run. */
export async function persistSession(file: SecretFile, { token, baseUrl }: { token: string; baseUrl: string }, user: AccountUser) {
  if (await file.canEncrypt()) await file.write({ version: 1, encryptedToken: await file.encrypt(token), baseUrl, user })
}

export function clearStoredSession(file: SecretFile): Promise<void> {
  return file.remove().catch(() => {})
}
