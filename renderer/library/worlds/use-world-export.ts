/*
 * Runs the export of a world package and sorts its outcome into feedback for a dialog or an error
 * toast. The returned function catches a failed export itself, so its caller learns of success
 * through the callback alone.
 */
import type { ExportedWorldPackage } from '#bridge/local-store/packages'
import { type Translate, useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { packageProblem } from '../package-problem'
import type { PackageFeedback } from '../projects/package-feedback-dialog'
import { tellExporting } from '../tell-exporting'
import { useExportWorldPackageMutation } from './world-mutations'

/** Writes a world into a package that the user names, and tells of a failure itself. */
export function useWorldExport(onExported: (feedback: PackageFeedback) => void): (worldId: string) => Promise<void> {
  const { t } = useI18n()
  const packageExport = useExportWorldPackageMutation()
  return async (worldId) => {
    try {
      const exported = await tellExporting(packageExport.mutateAsync(worldId), t)
      // An empty result is no failure: neither the callback nor a toast follows.
      if (exported) onExported(worldPackageExportFeedback(exported, t))
    } catch (error) {
      appToast.errorFrom(error, t('worlds.package.exportFailed'), packageProblem(error, t))
    }
  }
}

/**
 * One missing hash is enough for the partial title. The number of included blobs is appended
 * directly to the translated description, which therefore has to end in a way that suits it.
 */
function worldPackageExportFeedback({ includedBlobCount, missingBlobHashes }: ExportedWorldPackage, t: Translate): PackageFeedback {
  return {
    title: t(missingBlobHashes.length > 0 ? 'worlds.package.exportPartialTitle' : 'worlds.package.exportCompleteTitle'),
    description: `${t('worlds.package.exportDescription')}${includedBlobCount}`,
    missingBlobHashes,
  }
}
