import { mkdtemp, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { ImportedWorldPackage } from '#bridge/local-store/packages'
import { failureMessage } from '#schema/generation/technical-message'
import type { Packages } from './packages'
import { type DownloadOptions, downloadWorldSharePackage } from './world-share-download'
import { parseWorldShareUrl, ShareLinkError } from './world-share-url'

export interface ShareLinkImport extends DownloadOptions {
  /** As the user pasted it. */
  url: unknown
  packages: Pick<Packages, 'importWorldPackage'>
  temporaryFolder: string
}

/** Downloads a shared world and adds it as a new one, whatever the store holds already. */
export async function importWorldFromLink({
  url: link,
  packages,
  temporaryFolder,
  ...options
}: ShareLinkImport): Promise<ImportedWorldPackage> {
  const url = parseWorldShareUrl(link, options.policy)
  const folder = await mkdtemp(join(temporaryFolder, 'tovan-world-link-'))
  try {
    const filePath = join(folder, 'shared.world')
    await downloadWorldSharePackage(url, filePath, options)
    return await packages.importWorldPackage(filePath, { mode: 'duplicate' }).catch((error: unknown) => {
      throw new ShareLinkError('IMPORT_FAILED', failureMessage(error), { cause: error })
    })
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}
