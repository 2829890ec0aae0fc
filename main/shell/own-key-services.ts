import { VolcengineCharacterAssetManager, volcengineAssetRequests, type CharacterAssetDeps } from '../character-assets'
import { migrateLegacyFileIfMissing } from '../earlier-stores'
import { isInvented, listMediaModels, PlatformReferenceUploadClient } from '../media-providers'
import type { SecureStrings } from '../platform/secure-strings'
import { ByokKeyStore, byokRequests } from '../provider-keys'
import { textTokenLimitParam } from '../text-models'
import type { DesktopServices } from './services'

interface Deps {
  secureStrings: SecureStrings
  /** Follows the user's proxy settings. */
  fetch: typeof fetch
}

/** The user's own provider keys, and the characters in the asset library that they open. */
export function ownKeyServices({ secureStrings, fetch }: Deps): Pick<DesktopServices, 'providerKeys' | 'characterAssets'> {
  return {
    providerKeys({ info, bridge }) {
      const keys = new ByokKeyStore({
        userDataFolder: info.userDataFolder,
        secureStrings,
        env: process.env,
        migrateLegacyFileIfMissing,
        clients: { fetch, textTokenLimitParam, listMediaModels: (...request) => listMediaModels(fetch, ...request) },
      })
      bridge.handle('byok', byokRequests(keys))
      return keys
    },
    characterAssets({ info: { userDataFolder }, bridge, store, providerKeys: keys }) {
      const deps: CharacterAssetDeps = {
        library: keys.assetLibrary,
        store,
        network: { fetch },
        async uploadReference(image) {
          const config = await keys.getPlatformReferenceUploadConfig()
          return new PlatformReferenceUploadClient({ config, fetch, userDataFolder }).uploadReference({
            ...image,
            currentPath: () => image.filePath,
          })
        },
        isInvented: (blobHash) => isInvented(store, blobHash),
      }
      const manager = new VolcengineCharacterAssetManager(deps)
      bridge.handle('volcengineAssets', volcengineAssetRequests(deps, manager))
      return manager
    },
  }
}
