import type { StoredAsset } from '#schema/records/stored-asset'
import { importStoredAssetFile } from '../library/asset-files/stored-asset-files'

/** Lets the user choose a picture and stores it; null when there is none. */
export function selectWorldAssetImage(): Promise<StoredAsset | null> {
  return importStoredAssetFile({ kind: 'image', extensions: ['png', 'jpg', 'jpeg', 'webp'] })
}
