import type { ExportedProjectPackage, ImportedProjectPackage } from '#bridge/local-store/packages'
import type { Translate } from '../../foundation/texts/i18n'
import type { PackageFeedback } from './package-feedback-dialog'

export function projectExportFeedback(exported: ExportedProjectPackage, t: Translate): PackageFeedback {
  const { includedBlobCount, missingBlobHashes } = exported
  const media = `${t('common.package.includedBlobCount')}${includedBlobCount}`
  return {
    title: t(missingBlobHashes.length > 0 ? 'projects.package.exportPartialTitle' : 'projects.package.exportCompleteTitle'),
    description: `${t('projects.package.embeddedWorldOn')} · ${media}`,
    missingBlobHashes,
  }
}

export function projectImportFeedback(imported: ImportedProjectPackage, t: Translate): PackageFeedback {
  const { projectName, importedBlobCount, missingBlobHashes } = imported
  return {
    title: t(missingBlobHashes.length > 0 ? 'projects.package.importPartialTitle' : 'projects.package.importCompleteTitle'),
    description: `${projectName} · ${t('common.package.importedBlobCount')}${importedBlobCount}`,
    missingBlobHashes,
  }
}
