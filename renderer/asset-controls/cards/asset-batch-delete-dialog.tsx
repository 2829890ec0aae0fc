/*
 * Asks for confirmation before a batch of assets, drafts or both is deleted, and holds the delete
 * button back until the outcome can be told. Three counts and an audit come in through the props;
 * from them the render derives one description, one warning and a list of notes. It keeps no state
 * and deletes nothing itself: the button calls `onConfirm`, and the host reports progress back
 * through `deleteLoading`.
 */
import type { WorldAssetReferenceAudit } from '#schema/production/asset-reference-audit'
import { Button } from '../../foundation/controls'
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
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { useHasRecycleBin } from '../../library/use-has-recycle-bin'

export interface AssetBatchDeleteDialogProps {
  open: boolean
  worldAssetCount: number
  /** A script's assets that no world holds. */
  scriptOnlyCount?: number
  draftCount?: number
  audit: WorldAssetReferenceAudit | null | undefined
  auditLoading: boolean
  auditError?: boolean
  deleteLoading: boolean
  onOpenChange: (open: boolean) => void
  /** The host closes the dialog once the assets are gone. */
  onConfirm: () => void
}

/** A world's assets can be deleted only after it is known which canvases show them. */
export function AssetBatchDeleteDialog(props: AssetBatchDeleteDialogProps) {
  const { worldAssetCount, scriptOnlyCount = 0, draftCount = 0, audit, auditLoading, auditError = false, deleteLoading } = props
  const { t } = useI18n()
  const hasRecycleBin = useHasRecycleBin()
  // Gives `false` for a count of zero, so that the description can fall through with `||` to the
  // next kind and the notes can filter the line out.
  const counted = (key: 'description' | 'scriptOnlyDescription' | 'draftDescription' | 'scriptCandidateNotice', count: number) =>
    count > 0 && interpolateMessage(t(`worlds.batchDelete.${key}`), { count })
  const hasAssets = worldAssetCount + scriptOnlyCount > 0
  // An audit that is still held while a new check runs or after one failed must not be quoted, so
  // it counts as absent here.
  const found = auditLoading || auditError ? null : audit
  // Only assets of a world need an audit. With 0 world assets and 1 draft a null audit doesn't
  // block, while 2 world assets and a null audit do. With all three counts at zero there is
  // nothing to delete.
  const isBlocked = auditLoading || auditError || (worldAssetCount > 0 && !audit) || (!hasAssets && draftCount === 0)

  // The text's placeholder is `{assetCount}` but the audit's field is `referencedAssetCount`,
  // hence the extra key; the other two numbers come from the spread.
  const warning = auditError
    ? t('worlds.batchDelete.referenceCheckFailed')
    : found &&
      found.projectCount > 0 &&
      interpolateMessage(t('worlds.batchDelete.referenceWarning'), { ...found, assetCount: found.referencedAssetCount })
  // A count that the description already gives is left out here. With 2 world assets, 1
  // script-only and 3 drafts, the description says 2 and the notes say 1 and 3; with 3 drafts
  // alone, the description says 3 and no note repeats it. The texts also serve as React keys, so
  // no two notes may read the same.
  const notes = [
    auditLoading && t('worlds.batchDelete.checkingReferences'),
    found?.projectCount === 0 && worldAssetCount > 0 && t('worlds.batchDelete.noReferences'),
    worldAssetCount > 0 && counted('scriptCandidateNotice', scriptOnlyCount),
    hasAssets && counted('draftDescription', draftCount),
    hasAssets && t('worlds.batchDelete.undoNotice'),
    hasRecycleBin && worldAssetCount > 0 && t('worlds.batchDelete.recycleBinNotice'),
  ].filter((note) => note !== false)

  return (
    <AlertDialog open={props.open} onOpenChange={props.onOpenChange}>
      <AlertDialogContent>
        <AlertDialogHeader>
          <AlertDialogTitle>{t('worlds.batchDelete.title')}</AlertDialogTitle>
          <AlertDialogDescription>
            {counted('description', worldAssetCount) ||
              counted('scriptOnlyDescription', scriptOnlyCount) ||
              counted('draftDescription', draftCount)}
          </AlertDialogDescription>
        </AlertDialogHeader>
        <div role="status" className="grid gap-1.5 rounded-md bg-card3 p-3 text-xs text-fg-secondary empty:hidden">
          {warning && <p className="text-fg-danger">{warning}</p>}
          {notes.map((note) => (
            <p key={note}>{note}</p>
          ))}
        </div>
        <AlertDialogFooter>
          <AlertDialogCancel disabled={deleteLoading}>{t('common.actions.cancel')}</AlertDialogCancel>
          <Button type="button" variant="danger" disabled={isBlocked} loading={deleteLoading} onClick={props.onConfirm}>
            {t(deleteLoading ? 'worlds.batchDelete.deleting' : 'worlds.selection.batchDelete')}
          </Button>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  )
}
