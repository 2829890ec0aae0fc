/*
 * Turns the result of a project export or import into the title, description and missing hashes of
 * a feedback dialog. A single missing hash is enough for the partial title. The import's
 * description is built by `describeImport`, which needs only a name and the counts.
 */
import type { ExportedProjectPackage, ImportedProjectPackage } from '#bridge/local-store/packages'
import type { Translate } from '../../foundation/texts/i18n'
import type { PackageFeedback } from './package-feedback-dialog'

export function projectExportFeedback(exported: ExportedProjectPackage, t: Translate): PackageFeedback {
  const { includedBlobCount, missingBlobHashes } = exported
  // The number follows the label directly, so any colon or space between them must come from the
  // text.
  const media = `${t('common.package.includedBlobCount')}${includedBlobCount}`
  return {
    title: t(missingBlobHashes.length > 0 ? 'projects.package.exportPartialTitle' : 'projects.package.exportCompleteTitle'),
    description: `${t('projects.package.embeddedWorldOn')} · ${media}`,
    missingBlobHashes,
  }
}

export function projectImportFeedback(imported: ImportedProjectPackage, t: Translate): PackageFeedback {
  const { projectName, missingBlobHashes } = imported
  return {
    title: t(missingBlobHashes.length > 0 ? 'projects.package.importPartialTitle' : 'projects.package.importCompleteTitle'),
    description: describeImport(projectName, imported, t),
    missingBlobHashes,
  }
}

export function describeImport(
  name: string,
  { importedBlobCount, removedAssetCount = 0 }: Pick<ImportedProjectPackage, 'importedBlobCount' | 'removedAssetCount'>,
  t: Translate,
): string {
  // A missing count is 0 and adds nothing; with 2 removed, a further part ending in 2 follows the
  // imported count.
  const removed = removedAssetCount > 0 ? ` · ${t('common.package.removedAssetCount')}${removedAssetCount}` : ''
  return `${name} · ${t('common.package.importedBlobCount')}${importedBlobCount}${removed}`
}
