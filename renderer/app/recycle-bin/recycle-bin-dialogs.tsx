/*
 * Asks the two questions of the recycle bin: whether items are to be removed, and whether deleted
 * parents are to be restored along with what was picked. Both dialogs are views of the bin's
 * state: a pending request opens them, and they close when the bin clears it. The buttons and the
 * dismissal call back into the bin, which does the work and reports it as busy, and meanwhile the
 * buttons are held.
 */
import { Button, Checkbox } from '../../foundation/controls'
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
import { useLastPresent } from '../../library/use-last-present'
import { scopeName } from './scope-name'
import type { RecycleBin } from './use-recycle-bin'

/** Its outcome closes it, not the press of the button: what could not be removed is asked about again. */
export function RecycleBinRemoveDialog({ bin }: { bin: RecycleBin }) {
  const { t } = useI18n()
  // While the dialog fades out, it keeps its words.
  const request = useLastPresent(bin.removal)
  // While a request is pending this follows the bin; once it is gone, the expression turns null
  // and the last list is kept for the fade. The empty list serves until there has been a first
  // request.
  const removed = useLastPresent(bin.removal && bin.removed) ?? []
  // How many items go beyond those asked for. With one project picked and two items to be removed,
  // the project and a node of it, this is 2 - 1 = 1, and the extra line appears. The floor of 0
  // covers a list that is shorter than the request.
  const cascade = Math.max(0, removed.length - (request?.ids.length ?? 0))
  const scopes = removed.map((item) => scopeName(item, t))
  // One entry for each workspace, in the order of first appearance: two items named "This device"
  // and one named "Team" give "This device: 2 · Team: 1".
  const counts = [...new Set(scopes)].map((name) => `${name}: ${scopes.filter((scope) => scope === name).length}`)
  // Skipping the system trash outranks the rest: the button then speaks of deletion for good, even
  // when the whole bin is emptied. Ticking the box therefore renames the button at once.
  const confirmLabel = bin.skipSystemTrash ? 'permanentRemove' : request?.emptiesBin ? 'empty' : 'remove'
  // Opening is up to bin.removal alone, so an open of true is ignored here and a dismissal, such
  // as by Escape, cancels the request.
  return (
    <AlertDialog open={bin.removal !== null} onOpenChange={(open) => open || bin.cancelRemoval()}>
      <AlertDialogContent>
        <AlertDialogHeader>
          <AlertDialogTitle>{t(request?.emptiesBin ? 'recycleBin.confirm.emptyTitle' : 'recycleBin.confirm.removeTitle')}</AlertDialogTitle>
          <AlertDialogDescription>{counts.join(' · ')}</AlertDialogDescription>
          {cascade > 0 && <p className="text-fg-secondary">{interpolateMessage(t('recycleBin.confirm.cascade'), { count: cascade })}</p>}
        </AlertDialogHeader>
        <label className="flex items-center gap-2.5">
          <Checkbox
            checked={bin.skipSystemTrash}
            disabled={bin.busy}
            onCheckedChange={(checked) => bin.setSkipSystemTrash(checked === true)}
          />
          {t('recycleBin.confirm.skipSystemTrash')}
        </label>
        <AlertDialogFooter>
          <AlertDialogCancel disabled={bin.busy}>{t('common.actions.cancel')}</AlertDialogCancel>
          <Button variant="danger" loading={bin.busy} onClick={() => void bin.confirmRemoval()}>
            {t(`recycleBin.actions.${confirmLabel}`)}
          </Button>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  )
}

/** What was deleted out of a project or World that is deleted, too, comes back only with it. */
export function RecycleBinParentDialog({ bin }: { bin: RecycleBin }) {
  const { t } = useI18n()
  // Kept for the fade like the removal above. Before the first request there is nothing to keep,
  // hence the optional access to the parents.
  const request = useLastPresent(bin.parentRequest)
  return (
    <AlertDialog open={bin.parentRequest !== null} onOpenChange={(open) => open || bin.cancelParents()}>
      <AlertDialogContent>
        <AlertDialogHeader>
          <AlertDialogTitle>{t('recycleBin.confirm.parentTitle')}</AlertDialogTitle>
          <AlertDialogDescription>{t('recycleBin.confirm.parentDescription')}</AlertDialogDescription>
        </AlertDialogHeader>
        <ul className="grid max-h-48 gap-1 overflow-y-auto rounded-lg bg-well p-3">
          {request?.parents.map(({ id, displayName }) => (
            <li key={id} className="wrap-anywhere">
              {displayName}
            </li>
          ))}
        </ul>
        <AlertDialogFooter>
          <AlertDialogCancel disabled={bin.busy}>{t('common.actions.cancel')}</AlertDialogCancel>
          <Button loading={bin.busy} onClick={bin.confirmParents}>
            {t('recycleBin.actions.restoreParents')}
          </Button>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  )
}
