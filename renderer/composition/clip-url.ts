import { createTovanAssetUrl } from '#schema/blob-hash'
import { assetBytesUrl } from '../foundation/asset-bytes'

/** Where the page can read, play and seek in a clip's media. */
export const clipUrl = (blobHash: string): string => assetBytesUrl(createTovanAssetUrl(blobHash))
