/*
 * Tells the user how an export or import of a package went, and warns when files' contents are
 * missing from it. The caller owns the feedback: a value opens the dialog, null closes it, and
 * `onClose` asks the caller to set it back to null.
 */
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { useLastPresent } from '../use-last-present'

/** How an export or import of a package went. */
export interface PackageFeedback {
  title: string
  description: string
  missingBlobHashes: readonly string[]
}

/**
 * The warning gives the full count but names no more than this many hashes, which keeps the dialog
 * short.
 */
const LISTED_HASHES = 3

export function PackageFeedbackDialog({ feedback, onClose }: { feedback: PackageFeedback | null; onClose: () => void }) {
  const { t } = useI18n()
  // The texts are drawn from this value and the open state from `feedback` itself, so the dialog
  // doesn't have to lose its words at the moment it closes. Before any feedback there is nothing
  // to draw, hence the optional reads below.
  const shown = useLastPresent(feedback)
  // With five hashes the warning lists three and adds a line for the other 2; with exactly three
  // that line is left out.
  const hashes = shown?.missingBlobHashes ?? []
  return (
    <AlertDialog open={feedback !== null} onOpenChange={(open) => !open && onClose()}>
      <AlertDialogContent>
        <AlertDialogHeader>
          <AlertDialogTitle>{shown?.title}</AlertDialogTitle>
          <AlertDialogDescription>{shown?.description}</AlertDialogDescription>
        </AlertDialogHeader>
        {hashes.length > 0 && (
          <div className="grid gap-1.5 rounded-md bg-warn-light p-3 text-xs text-fg-warn">
            <p>
              {t('common.package.missingBlobWarningPrefix')}
              {hashes.length}
              {t('common.package.missingBlobWarningSuffix')}
            </p>
            {hashes.slice(0, LISTED_HASHES).map((hash) => (
              <code key={hash} className="truncate font-mono text-2xs">
                {hash}
              </code>
            ))}
            {hashes.length > LISTED_HASHES && (
              <p>
                {t('common.package.moreMissingPrefix')}
                {hashes.length - LISTED_HASHES}
                {t('common.package.moreMissingSuffix')}
              </p>
            )}
          </div>
        )}
        <AlertDialogFooter>
          <AlertDialogAction variant="default">{t('common.actions.approve')}</AlertDialogAction>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  )
}
