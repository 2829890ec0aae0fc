import { expect, onTestFinished, test, vi } from 'vitest'
import { type Keychain, MemoryKeychain, SecureStrings, SecureStringsError, SystemKeychain } from './index'

vi.mock('@napi-rs/keyring', () => {
  throw new Error('VCRUNTIME140.dll is missing.')
})

test('a text is read again after a restart, and by nobody without the key', async () => {
  const keychain = new MemoryKeychain()
  const stored = await new SecureStrings(keychain).encrypt('sk-密钥')
  expect(await new SecureStrings(keychain).decrypt(stored)).toBe('sk-密钥')
  expect(await new SecureStrings(keychain).encrypt('sk-密钥')).not.toEqual(stored)
  await expect(new SecureStrings(new MemoryKeychain()).decrypt(stored)).rejects.toMatchObject({ code: 'unreadable' })
})

test('changed, cut and foreign bytes are refused', async () => {
  const strings = new SecureStrings(new MemoryKeychain())
  const stored = await strings.encrypt('secret')
  const changed = Uint8Array.from(stored, (byte, index) => (index === stored.length - 1 ? byte ^ 1 : byte))
  const otherVersion = Uint8Array.from(stored, (byte, index) => (index === 0 ? 2 : byte))
  for (const bytes of [changed, otherVersion, stored.slice(0, -1), stored.slice(0, 20), new Uint8Array()]) {
    await expect(strings.decrypt(bytes)).rejects.toMatchObject({ code: 'unreadable' })
  }
})

test('a keychain that cannot be opened is asked once, and its key is never replaced', async () => {
  let asked = 0
  const locked: Keychain = {
    read: async () => {
      asked++
      throw new Error('locked')
    },
    write: async () => expect.unreachable(),
  }
  const strings = new SecureStrings(locked)
  expect(await strings.isAvailable()).toBe(false)
  await expect(strings.encrypt('secret')).rejects.toThrow(SecureStringsError)
  expect(asked).toBe(1)
})

test('two programs that start for the first time at once agree on one key', async () => {
  const keychain = new MemoryKeychain()
  const [one, other] = [new SecureStrings(keychain), new SecureStrings(keychain)]
  const [stored] = await Promise.all([one.encrypt('secret'), other.isAvailable()])
  expect(await other.decrypt(stored)).toBe('secret')
})

test('a computer on which the keychain cannot be loaded has none', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  onTestFinished(() => warn.mockRestore())
  expect(await new SecureStrings(new SystemKeychain('Test')).isAvailable()).toBe(false)
  expect(warn).toHaveBeenCalledOnce()
})
