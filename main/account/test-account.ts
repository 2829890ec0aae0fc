import { mkdtempSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { startCloudStandIn } from '../../stand-ins/cloud'
import { type Keychain, MemoryKeychain, SecureStrings } from '../platform/secure-strings'
import { type AuthSessionDeps, AuthSessionService } from './auth-session-service'
import { SignIn } from './sign-in'

export const PASSWORD = ' a long password '

export const LOCKED_KEYCHAIN: Keychain = { read: () => Promise.reject(new Error('Locked.')), write: async () => {} }

/** A cloud with the accounts "lan" and "mei", and a session on an empty folder. `start` begins another run on the same folder. */
export async function testAccount(keychain: Keychain = new MemoryKeychain()) {
  const cloud = await startCloudStandIn()
  const userDataFolder = mkdtempSync(join(tmpdir(), 'tovan-account-'))
  onTestFinished(async () => {
    await cloud.close()
    await rm(userDataFolder, { recursive: true, force: true })
  })
  for (const username of ['lan', 'mei']) cloud.accounts.create({ username, password: PASSWORD, email: `${username}@example.com` })
  const deps = { userDataFolder, secureStrings: new SecureStrings(keychain), fetch, cloudAddress: () => cloud.origin }

  async function start(changes?: Partial<AuthSessionDeps>) {
    const session = new AuthSessionService({ ...deps, ...changes })
    await session.bootstrap()
    return session
  }
  const session = await start()
  const signIn = new SignIn(session)
  const login = (identifier: string, rememberCredentials = false) => signIn.login({ identifier, password: PASSWORD, rememberCredentials })
  return { cloud, deps, userDataFolder, session, signIn, login, start }
}

export function usernameOf(session: AuthSessionService): string | null {
  const state = session.getState()
  return state.status === 'authenticated' ? state.user.username : null
}
