/*
 * Turns a waiting package import into a question and passes the answer back to it. The conflict
 * flags of the import choose one of three fixed questions, whose answers become the buttons. A
 * click calls finish with the waiting import and the mode of the button; while that runs, the
 * buttons are disabled and the progress is shown. The dialog holds no state about the import: it
 * is open exactly while pending is not null.
 */
import { Button, FrameProgress } from '../../foundation/controls'
import {
  AlertDialog,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import type { MessageKey } from '../../foundation/texts/messages'
import { useLastPresent } from '../../library/use-last-present'
import { formatImportShare, type ProjectPackageImport, type ProjectPackageImportMode } from './use-project-package-import'

interface Question {
  description: MessageKey
  /**
   * Buttons appear in this order. The mode is also the React key, so it may occur once per
   * question.
   */
  answers: readonly [ProjectPackageImportMode, MessageKey][]
}

/**
 * There is no 'merge' here; that mode is offered where a world is in conflict.
 */
const ABOUT_PROJECT: Question = {
  description: 'projects.package.importConflictProject',
  answers: [
    ['duplicate', 'projects.package.keepExistingAndImportCopy'],
    ['replace', 'projects.package.replaceProject'],
  ],
}
const ABOUT_WORLD: Question = {
  description: 'projects.package.importConflictWorld',
  answers: [
    ['duplicate', 'projects.package.copyWorldAndImport'],
    ['merge', 'projects.package.mergeWorldAndImport'],
    ['replace', 'projects.package.replaceWorldAndImport'],
  ],
}
/**
 * One answer settles both conflicts: 'merge' stands for replacing the project while merging the
 * world.
 */
const ABOUT_BOTH: Question = {
  description: 'projects.package.importConflictProjectAndWorld',
  answers: [
    ['duplicate', 'projects.package.keepExistingAndImportCopy'],
    ['merge', 'projects.package.replaceProjectAndMergeWorld'],
    ['replace', 'projects.package.replaceProjectAndWorld'],
  ],
}

/** Asks what to do with a package whose project or world is in the library already. */
export function ProjectPackageConflictDialog({ packageImport }: { packageImport: ProjectPackageImport }) {
  const { t } = useI18n()
  const { pending, importing, importedShare, finish, cancel } = packageImport
  // Serves the texts alone. Whether the dialog is open and what a button finishes go by pending,
  // so a click after that has become null does nothing.
  const selection = useLastPresent(pending)
  // Without a world conflict the question is about the project, also when there is no selection
  // yet. A world conflict with projectConflict false asks about the world, and with both true
  // about both.
  const question = !selection?.worldConflict ? ABOUT_PROJECT : selection.projectConflict ? ABOUT_BOTH : ABOUT_WORLD
  const progress = formatImportShare(importedShare, t)
  // A request to close becomes a cancel, and the dialog goes away once pending is null.
  return (
    <AlertDialog open={pending !== null} onOpenChange={(open) => !open && cancel()}>
      <AlertDialogContent className="max-w-2xl">
        <AlertDialogHeader>
          <AlertDialogTitle>{t('projects.package.importConflictTitle')}</AlertDialogTitle>
          <AlertDialogDescription>
            {selection?.projectName} · {t(question.description)}
          </AlertDialogDescription>
        </AlertDialogHeader>
        {importing && (
          <div className="grid gap-2">
            <p className="text-fg-secondary tabular-nums">{progress}</p>
            {/* Before the media files and after them, nothing tells how much is left. */}
            <FrameProgress label={progress} value={importedShare > 0 && importedShare < 1 ? importedShare : undefined} />
          </div>
        )}
        <AlertDialogFooter>
          <AlertDialogCancel disabled={importing}>{t('common.actions.cancel')}</AlertDialogCancel>
          {question.answers.map(([mode, label]) => (
            <Button key={mode} type="button" variant="secondary" disabled={importing} onClick={() => pending && void finish(pending, mode)}>
              {t(label)}
            </Button>
          ))}
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  )
}
