export { MemoryKeychain } from './memory-keychain'
export { type Keychain, SecureStrings, SecureStringsError } from './secure-strings'
export { SystemKeychain } from './system-keychain'
