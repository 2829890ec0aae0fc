import { createHash } from 'node:crypto'
import type { RememberedLogins } from '#bridge/auth'
import { toRecord, toText } from '#schema/record-reading'
import { createQueue } from '../platform/private-files'
import { codedError } from './auth-request-error'
import type { SecretFile } from './secret-file'

export interface RememberedLoginCredentials {
  accountId: string
  identifier: string
  password: string
}

const MAX_ACCOUNT_ID_LENGTH = 200

/** The passwords that the user has asked this computer to keep, the latest first. They never leave the main process. */
export class RememberedLoginStore {
  readonly #file: SecretFile
  readonly #inTurn = createQueue()

  constructor(file: SecretFile) {
    this.#file = file
  }

  async list(): Promise<RememberedLogins> {
    const entries = await this.#inTurn(() => this.#read())
    const accounts = entries.map(({ accountId, identifier }) => ({ accountId, identifier }))
    return { accounts, secureStorageAvailable: await this.#file.canEncrypt() }
  }

  async get(accountId: string): Promise<RememberedLoginCredentials | null> {
    return (await this.#inTurn(() => this.#read())).find((entry) => entry.accountId === accountId) ?? null
  }

  isAvailable(): Promise<boolean> {
    return this.#file.canEncrypt()
  }

  async requireAvailable(): Promise<void> {
    if (!(await this.isAvailable())) throw codedError('SECURE_CREDENTIAL_STORAGE_UNAVAILABLE', 'Secure credential storage is unavailable.')
  }

  upsert(entry: RememberedLoginCredentials): Promise<void> {
    return this.#inTurn(async () => {
      await this.requireAvailable()
      await this.#write([entry, ...without(await this.#read(), entry.accountId, [entry.identifier])])
    })
  }

  remove(accountId: string, identifiers: (string | null)[] = []): Promise<void> {
    return this.#inTurn(async () => {
      const entries = await this.#read()
      const kept = without(entries, accountId, identifiers)
      if (kept.length < entries.length) await this.#write(kept)
    })
  }

  async #read(): Promise<RememberedLoginCredentials[]> {
    if (!(await this.isAvailable())) return []
    const entries = await this.#decode().catch(() => undefined)
    if (isValidList(entries)) return entries
    await this.#file.remove().catch(() => {})
    return []
  }

  async #decode(): Promise<unknown> {
    const { version, encryptedAccounts, encryptedCredentials } = await this.#file.read()
    if (version === 2) return JSON.parse(await this.#file.decrypt(toText(encryptedAccounts)))
    if (version !== 1) return undefined
    // The older form holds one login, without the id of its account.
    const { identifier, password } = toRecord(JSON.parse(await this.#file.decrypt(toText(encryptedCredentials))))
    return [{ accountId: `legacy:${createHash('sha256').update(normalize(identifier)).digest('hex')}`, identifier, password }]
  }

  async #write(entries: RememberedLoginCredentials[]): Promise<void> {
    if (entries.length === 0) return this.#file.remove()
    await this.#file.write({ version: 2, encryptedAccounts: await this.#file.encrypt(JSON.stringify(entries)) })
  }
}

const normalize = (identifier: unknown) => toText(identifier).toLowerCase()

function without(entries: RememberedLoginCredentials[], accountId: string, identifiers: (string | null)[]) {
  const names = identifiers.map(normalize)
  return entries.filter((entry) => entry.accountId !== accountId && !names.includes(normalize(entry.identifier)))
}

function isValidList(value: unknown): value is RememberedLoginCredentials[] {
  return Array.isArray(value) && value.every(isValidEntry) && new Set(value.map(({ accountId }) => accountId)).size === value.length
}

function isValidEntry(value: unknown): value is RememberedLoginCredentials {
  const { accountId, identifier, password } = toRecord(value)
  const hasId = typeof accountId === 'string' && accountId.trim() !== '' && accountId.length <= MAX_ACCOUNT_ID_LENGTH
  return hasId && toText(identifier) !== '' && typeof password === 'string' && password !== ''
}
