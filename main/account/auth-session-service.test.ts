import { mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { expect, test, vi } from 'vitest'
import type { Fault } from '../../stand-ins/faults'
import { SignIn } from './sign-in'
import { LOCKED_KEYCHAIN, PASSWORD, testAccount, usernameOf } from './test-account'

test('a sign-in lasts over a restart, and no file holds its token or password', async () => {
  const { session, login, start, userDataFolder } = await testAccount()
  await login('lan', true)
  const files = readdirSync(userDataFolder).map((name) => readFileSync(join(userDataFolder, name), 'utf8'))
  // One file for the session and one for the remembered login.
  expect(files).toHaveLength(2)
  for (const secret of [session.getCredential()!.token, PASSWORD]) expect(files.join()).not.toContain(secret)
  expect(usernameOf(await start())).toBe('lan')

  await session.logout(true)
  // Signing out removes the session file, and `true` has the remembered login forgotten as well.
  expect(readdirSync(userDataFolder)).toEqual([])
})

const checks: { name: string; fault: Fault; user: string | null }[] = [
  { name: 'a service that cannot be reached leaves the user signed in', fault: { kind: 'cut', when: 'before' }, user: 'lan' },
  { name: 'a refused token signs the user out for good', fault: { kind: 'fail', status: 401 }, user: null },
]
for (const { name, fault, user } of checks) {
  test(`after a start that asks nobody, ${name}`, async () => {
    const { cloud, login, start } = await testAccount()
    await login('lan')
    // Set before the start, so a start that did ask would run into the fault and leave `auth/me`
    // among the requests.
    cloud.faults.at('auth/me', fault)
    const session = await start()
    expect([usernameOf(session), cloud.requests.some(({ step }) => step === 'auth/me')]).toEqual(['lan', false])
    await session.validate()
    // The second start reads the file, so it would show a session that was ended in memory only.
    expect([usernameOf(session), usernameOf(await start())]).toEqual([user, user])
  })
}

for (const answer of ['user', 'refusal']) {
  test(`a late ${answer} for the earlier account leaves the next one signed in`, async () => {
    const { cloud, session, login, start } = await testAccount()
    await login('lan')
    let release = () => {}
    // A promise runs its executor at once, so `release` is the real one before the request goes
    // out.
    cloud.faults.at('auth/me', { kind: 'stall', until: new Promise<void>((resolve) => (release = resolve)) })
    const validation = session.validate()
    // The request must have arrived with lan's token before mei signs in; otherwise nothing would
    // be late.
    await vi.waitUntil(() => cloud.requests.some(({ step }) => step === 'auth/me'))
    // Revoked before mei's sign-in, so only the earlier token is refused. Its 401 then reaches
    // `invalidateCredential` with a token that is no longer the current one, and is ignored.
    if (answer === 'refusal') cloud.accounts.revokeTokens()
    await login('mei')
    release()
    await validation
    expect([usernameOf(session), usernameOf(await start())]).toEqual(['mei', 'mei'])
  })
}

test('neither a wrong password nor a sign-in that cannot be stored ends the session of until then', async () => {
  const { cloud, session, signIn, login, start, userDataFolder } = await testAccount()
  await login('lan')
  await expect(signIn.login({ identifier: 'mei', password: 'wrong', rememberCredentials: false })).rejects.toThrow('[LOGIN_FAILED]')
  // A folder under the file's name makes the write fail after the service has already accepted the
  // sign-in.
  mkdirSync(join(userDataFolder, 'remembered-login.json'))
  await expect(login('mei', true)).rejects.toThrow('remembered-login.json')
  // The new token is of no use by then, so `authenticate` ends it at the service.
  expect(cloud.requests.at(-1)?.step).toBe('auth/logout')
  // The new start proves that lan's session was written back to the file, which had held mei's for
  // a moment.
  expect([usernameOf(session), usernameOf(await start())]).toEqual(['lan', 'lan'])
})

test('without a keychain nothing is written, and remembering is refused before any request', async () => {
  const { cloud, session, login, userDataFolder } = await testAccount(LOCKED_KEYCHAIN)
  await expect(login('lan', true)).rejects.toThrow('[SECURE_CREDENTIAL_STORAGE_UNAVAILABLE]')
  expect(cloud.requests).toEqual([])
  // Without remembering, the sign-in works but lives in memory only.
  await login('lan')
  expect([usernameOf(session), readdirSync(userDataFolder)]).toEqual(['lan', []])
})

test('without an address nothing is sent and nobody waits for a sign-in', async () => {
  const { login, start } = await testAccount()
  await login('lan')
  const send = vi.fn<typeof fetch>()
  // The folder still holds lan's session, yet without an address the start ends anonymous.
  const session = await start({ cloudAddress: () => null, fetch: send })
  await expect(new SignIn(session).register({ username: 'new', password: PASSWORD })).rejects.toThrow('[CLOUD_NOT_CONFIGURED]')
  await expect(session.waitForAuthentication()).rejects.toThrow('[CLOUD_NOT_CONFIGURED]')
  expect([session.getState(), send.mock.calls]).toEqual([{ status: 'anonymous' }, []])
})

test('what waits for a sign-in fails when that is cancelled, and goes on when it succeeds', async () => {
  const { session, login } = await testAccount()
  const cancelled = session.waitForAuthentication()
  session.cancelAuthenticationWaiters()
  await expect(cancelled).rejects.toThrow('Cloud generation login was canceled.')
  await expect(session.waitForAuthentication(1)).rejects.toThrow('Cloud generation login timed out.')
  // The wait is listed first and so begins while nobody is signed in; the sign-in then has to
  // release it.
  await Promise.all([session.waitForAuthentication(), login('lan')])
})

test('the token goes to the service alone', async () => {
  const { cloud, login, start } = await testAccount()
  await login('lan')
  const send = vi.fn(fetch)
  const session = await start({ fetch: send })
  // Forgets the calls made so far and answers the coming ones itself, so no request leaves the
  // test.
  send.mockReset().mockImplementation(async () => new Response('bytes'))
  // Put right behind the service's address, this path would turn that address into the user part
  // of a URL with another host.
  await expect(session.requestCloudApi('GET', '@elsewhere.example/')).rejects.toThrow('must begin with "/"')
  // A download sends its request only when it is read, which `buffer` does.
  await buffer(session.downloadCloudAsset('https://storage.example/file'))
  await buffer(session.downloadCloudAsset('/v1/file'))
  const sent = send.mock.calls.map(([address, request]) => [new Request(address).url, new Headers(request?.headers).has('authorization')])
  expect(sent).toEqual([
    ['https://storage.example/file', false],
    [`${cloud.origin}/v1/file`, true],
  ])
})

const failures: { fault: Fault; error: object }[] = [
  { fault: { kind: 'fail', status: 502, body: '' }, error: { message: 'Bad Gateway', httpStatus: 502, transient: true } },
  { fault: { kind: 'fail', status: 404, body: 'Gone.' }, error: { message: 'Gone.', transient: false, code: undefined } },
  {
    fault: { kind: 'fail', status: 429, body: { code: 'OUTER', detail: { code: 'SLOW', message: 'Wait.', retry_after_seconds: 7 } } },
    error: { message: '[SLOW] Wait.', retryAfterSeconds: 7 },
  },
  { fault: { kind: 'stall' }, error: { message: 'Cloud request timed out.', code: 'CLOUD_REQUEST_TIMEOUT', httpStatus: 0 } },
]
for (const { fault, error } of failures) {
  test(`a failure reads as ${JSON.stringify(error)}`, async () => {
    const { cloud, session, login } = await testAccount()
    await login('lan')
    cloud.faults.at('balance', fault)
    // Only the stalled request needs a short limit; the others are answered.
    const options = fault.kind === 'stall' ? { timeoutMs: 50 } : {}
    await expect(session.requestCloudApi('GET', '/v1/billing/balance', undefined, options)).rejects.toMatchObject(error)
    // None of these failures is a 401, so the user stays signed in.
    expect(usernameOf(session)).toBe('lan')
  })
}
