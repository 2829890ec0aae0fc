/*
 * Draws the two dialogs about worlds, one that confirms a deletion and one that asks how to
 * import. Neither keeps state of its own: both read whether they are open from the WorldActions
 * they are given and answer by calling its methods, so the two sides must share one such object.
 */
import type { PackageImportMode } from '#bridge/local-store/packages'
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from '../../foundation/overlays'
import { Confirmation } from '../../foundation/overlays/confirmation'
import { useI18n } from '../../foundation/texts/i18n'
import type { MessageKey } from '../../foundation/texts/messages'
import { useLastPresent } from '../../library/use-last-present'
import type { WorldActions } from './use-world-actions'

export function WorldDeleteDialog({ actions }: { actions: WorldActions }) {
  const { t } = useI18n()
  const { pendingDelete, deleting, confirmDelete, closeDelete } = actions
  // The text is built from this and not from pendingDelete, which turns null in the same moment
  // that the dialog starts to close.
  const world = useLastPresent(pendingDelete)
  // An owner makes the world personal, which decides both the marker and the warning below. No
  // world at all reads as shared.
  const isPersonal = Boolean(world?.ownerId)
  const about = [
    world?.name,
    t(isPersonal ? 'worlds.sync.personalMarker' : 'worlds.sync.localSharedMarker'),
    t(isPersonal ? 'worlds.deleteDialog.personalDescription' : 'worlds.deleteDialog.description'),
  ]
  return (
    <Confirmation
      open={pendingDelete !== null}
      title={t('worlds.deleteDialog.title')}
      description={about.join(' · ')}
      action={t('common.actions.delete')}
      variant="danger"
      busy={deleting}
      onConfirm={() => void confirmDelete()}
      onClose={closeDelete}
    />
  )
}

/**
 * The order here is the order of the buttons. Only replace gets the default variant; the other two
 * are secondary.
 */
const IMPORT_MODES: readonly [PackageImportMode, MessageKey][] = [
  ['duplicate', 'common.package.importAsCopy'],
  ['merge', 'common.package.mergeSameId'],
  ['replace', 'common.package.replaceSameId'],
]

export function WorldImportModeDialog({ actions }: { actions: WorldActions }) {
  const { t } = useI18n()
  const { importDialogOpen, importing, closeImport, importPackage } = actions
  // Opening is up to the actions, so of the changes that the dialog reports only closing is passed
  // on, and closeImport refuses that while an import runs.
  return (
    <AlertDialog open={importDialogOpen} onOpenChange={(open) => !open && closeImport()}>
      <AlertDialogContent>
        <AlertDialogHeader>
          <AlertDialogTitle>{t('worlds.package.importTitle')}</AlertDialogTitle>
          <AlertDialogDescription>{t('worlds.package.importDescription')}</AlertDialogDescription>
        </AlertDialogHeader>
        <AlertDialogFooter>
          <AlertDialogCancel disabled={importing}>{t('common.actions.cancel')}</AlertDialogCancel>
          {IMPORT_MODES.map(([mode, label]) => (
            <AlertDialogAction
              key={mode}
              variant={mode === 'replace' ? 'default' : 'secondary'}
              disabled={importing}
              onClick={() => void importPackage(mode)}
            >
              {t(label)}
            </AlertDialogAction>
          ))}
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  )
}
