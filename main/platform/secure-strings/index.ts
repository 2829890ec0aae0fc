export { MemoryKeychain } from './memory-keychain'
export { SecureFile } from './secure-file'
export { type Keychain, SecureStrings, SecureStringsError } from './secure-strings'
export { SystemKeychain } from './system-keychain'
