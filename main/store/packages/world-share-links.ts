/*
 * Leads a pasted link through parsing, download and import. The link is checked before a temporary
 * folder is asked for, and the download and the import both run inside that folder's callback.
 */
import { join } from 'node:path'
import type { ImportedWorldPackage } from '#bridge/local-store/packages'
import { failureMessage } from '#schema/generation/technical-message'
import { inTemporaryFolder } from '../../platform/temporary-folder'
import type { Packages } from './packages'
import { type DownloadOptions, downloadWorldSharePackage } from './world-share-download'
import { parseWorldShareUrl, ShareLinkError } from './world-share-url'

/**
 * The policy inherited from the download options serves twice: for the pasted link and for each
 * redirect.
 */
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
  const download = async (folder: string) => {
    const filePath = join(folder, 'shared.world')
    await downloadWorldSharePackage(url, filePath, options)
    // Only failures of the import are wrapped here, since the download already throws errors with
    // codes of their own.
    return packages.importWorldPackage(filePath, { mode: 'duplicate' }).catch((error: unknown) => {
      throw new ShareLinkError('IMPORT_FAILED', failureMessage(error), { cause: error })
    })
  }
  return inTemporaryFolder('tovan-world-link-', download, temporaryFolder)
}
