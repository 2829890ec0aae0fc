import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { Profile } from './profile'
import { PASSWORD, testAccount, usernameOf } from './test-account'

test('an identifier is sent as what it reads as, and the password as it was typed', async () => {
  const { cloud, login } = await testAccount()
  for (const identifier of [' lan ', 'lan@example.com', '138 0013-8000', '+44 20 7946 0958', '20240101'])
    await login(identifier).catch(() => {})
  expect(cloud.requests.map(({ json }) => json)).toEqual(
    [
      { username: 'lan' },
      { email: 'lan@example.com' },
      { phone_number: '138 0013-8000', username: '138 0013-8000' },
      { phone_number: '+44 20 7946 0958' },
      { username: '20240101' },
    ].map((fields) => ({ ...fields, password: PASSWORD })),
  )
})

test('a sign-in without an answer is tried again, a registration never', async () => {
  const { cloud, session, signIn, login } = await testAccount()
  for (const step of ['auth/login', 'auth/register']) cloud.faults.at(step, { kind: 'cut', when: 'after' })
  await expect(signIn.register({ username: 'new', password: PASSWORD })).rejects.toMatchObject({ transient: true })
  await login('lan')
  expect([usernameOf(session), ...cloud.requests.map(({ step }) => step)]).toEqual(['lan', 'auth/register', 'auth/login', 'auth/login'])
})

test('accounts are remembered until a sign-in without remembering or a new password', async () => {
  const { session, signIn, login } = await testAccount()
  const remembered = async () => (await session.rememberedLogins.list()).accounts.map(({ identifier }) => identifier)
  await login('LAN', true)
  await login('mei', true)
  await signIn.loginWithRememberedAccount('user-1')
  expect([usernameOf(session), await remembered()]).toEqual(['lan', ['LAN', 'mei']])

  await login('lan@example.com')
  expect(await remembered()).toEqual(['mei'])

  const email = 'mei@example.com'
  const { challengeId, localTestCode = '' } = await signIn.requestPasswordRecoveryCode(email)
  await signIn.recoverPassword({ email, challengeId, verificationCode: localTestCode, newPassword: 'another password' })
  await expect(signIn.loginWithRememberedAccount('user-2')).rejects.toThrow('[REMEMBERED_LOGIN_MISSING]')
})

test('the older file of remembered logins is taken over, changes at one time all count, and a broken file goes', async () => {
  const { session, deps, userDataFolder } = await testAccount()
  const { rememberedLogins } = session
  const path = join(userDataFolder, 'remembered-login.json')
  const encrypt = async (value: unknown) => Buffer.from(await deps.secureStrings.encrypt(JSON.stringify(value))).toString('base64')
  const entry = (accountId: string) => ({ accountId, identifier: accountId, password: PASSWORD })

  writeFileSync(path, JSON.stringify({ version: 1, encryptedCredentials: await encrypt({ identifier: 'Lan', password: PASSWORD }) }))
  expect((await rememberedLogins.list()).accounts).toMatchObject([{ identifier: 'Lan' }])
  await Promise.all([rememberedLogins.upsert(entry('lan')), rememberedLogins.upsert(entry('mei'))])
  expect((await rememberedLogins.list()).accounts.map(({ accountId }) => accountId)).toEqual(['mei', 'lan'])

  writeFileSync(path, JSON.stringify({ version: 2, encryptedAccounts: await encrypt([entry('lan'), entry('lan')]) }))
  expect([(await rememberedLogins.list()).accounts, existsSync(path)]).toEqual([[], false])
})

test('an avatar goes as a file of its type, and one of another type does not go', async () => {
  const { cloud, session, login, userDataFolder } = await testAccount()
  await login('lan')
  const path = join(userDataFolder, 'Me.JPG')
  writeFileSync(path, 'picture')
  const profile = new Profile(session)
  await expect(profile.uploadAvatar('/me.gif')).rejects.toThrow('Avatar image must be JPEG, PNG, or WebP.')
  expect(await profile.uploadAvatar(path)).toMatchObject({ user: { avatarVersion: 1 } })
  expect(cloud.accounts.all[0]?.avatar).toEqual({ name: 'Me.JPG', type: 'image/jpeg', bytes: new TextEncoder().encode('picture') })
})
