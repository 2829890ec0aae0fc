/*
 * Asks which of two diverged versions of the workspace to keep, in two steps. The first compares
 * the record counts of both sides and takes a selection; the second shows the kept side alone and
 * asks again. Only the button of the second step calls resolveConflict. The caller owns open,
 * state and busy, while the selection and the step live in the inner component and go when it is
 * unmounted or the folder changes.
 */
import { X } from 'lucide-react'
import { useState } from 'react'
import type { LocalWorkspaceState, WorkspaceConflictResolution } from '#bridge/local-store/workspace-folder'
import { isRecord } from '#schema/record-reading'
import { Button } from '../../foundation/controls'
import {
  AlertDialog,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { appToast } from '../../foundation/toasts'
import { RadioChoiceGroup } from '../radio-choice-group'
import { localWorkspaceErrorMessage } from './local-workspace-error-message'
import { showWorkspaceBackups } from './show-workspace-backups'
import { WorkspaceSelectedDirectory } from './workspace-selected-directory'

export interface WorkspaceConflictDialogProps {
  open: boolean
  state: LocalWorkspaceState | null
  busy: boolean
  onClose: () => void
  onReselect: () => void
  /**
   * Has to reject when the choice couldn't be carried out: a fulfilled promise is reported to the
   * user as success, whatever its value.
   */
  resolveConflict: (resolution: WorkspaceConflictResolution) => Promise<unknown>
}

/** Only its buttons close it: nobody should lose a version by a stray click. */
export function WorkspaceConflictDialog({ open, ...props }: WorkspaceConflictDialogProps) {
  return (
    <AlertDialog open={open}>
      <AlertDialogContent onEscapeKeyDown={(event) => event.preventDefault()} className="max-w-lg">
        {/* Lives as long as the dialog is open, for one folder. */}
        <ConflictChoice key={props.state?.rootPath} {...props} />
      </AlertDialogContent>
    </AlertDialog>
  )
}

/**
 * Also the order of the rows, and the keys under which the conflict's contents are read.
 */
const SIDES = ['client', 'filesystem'] as const
type Side = (typeof SIDES)[number]
/**
 * Links the answer to the side that survives it, so that the second step can show the counts of
 * what will be kept.
 */
const KEPT_SIDE: Record<WorkspaceConflictResolution, Side> = { restore_client: 'client', use_filesystem: 'filesystem' }

function ConflictChoice({ state, busy, onClose, onReselect, resolveConflict }: Omit<WorkspaceConflictDialogProps, 'open'>) {
  const { t } = useI18n()
  // Starts with the studio's version and outlives a step back, so the user finds the earlier
  // selection again.
  const [selection, setSelection] = useState<WorkspaceConflictResolution>('restore_client')
  // Null means the first step. It holds a copy of the selection once that is confirmed, and
  // everything below chooses its step by it.
  const [decision, setDecision] = useState<WorkspaceConflictResolution | null>(null)
  const contents = state?.conflict?.contents

  // On failure the decision is left as it is, so the second step stays and the user can try again
  // at once. Closing isn't done here: it depends on the open that the caller passes.
  async function confirm(resolution: WorkspaceConflictResolution) {
    try {
      await resolveConflict(resolution)
      setDecision(null)
      // The promise can be dropped because showWorkspaceBackups turns a failed reveal into a toast
      // itself. The longer duration leaves time to reach the button.
      const action = { label: t('projects.workspaceUpgrade.showBackups'), onClick: () => void showWorkspaceBackups(t) }
      appToast.success(t('projects.workspaceUpgrade.resolved'), { action, duration: 10_000 })
    } catch (error) {
      appToast.errorFrom(error, localWorkspaceErrorMessage(error, t, 'projects.workspaceFolder.conflictResolveFailed'))
    }
  }

  // False when the contents aren't a record, and then nothing is rendered in its place. With a
  // decision for use_filesystem the list shrinks to the filesystem row; without one it has both.
  const counts = isRecord(contents) && (
    <dl className="grid gap-2 rounded-lg bg-well p-3 text-xs">
      {(decision ? [KEPT_SIDE[decision]] : SIDES).map((side) => (
        <div key={side} className="flex flex-wrap justify-between gap-x-4">
          <dt className="font-medium">{t(`projects.workspaceUpgrade.${side}Records`)}</dt>
          <dd className="text-fg-secondary tabular-nums">
            {interpolateMessage(t('projects.workspaceUpgrade.contentCounts'), readCounts(contents[side]))}
          </dd>
        </div>
      ))}
    </dl>
  )

  // In the second step the text of the first is gone, so the counts take over as the dialog's
  // description. With asChild the list itself gets that role, and no wrapper is put around it.
  return (
    <>
      <Button variant="ghost" size="icon" aria-label={t('common.actions.close')} disabled={busy} className="dialog-close" onClick={onClose}>
        <X />
      </Button>
      <AlertDialogHeader>
        <AlertDialogTitle>
          {t(decision ? 'projects.workspaceUpgrade.confirmTitle' : 'projects.workspaceUpgrade.conflictTitle')}
        </AlertDialogTitle>
        {!decision && <AlertDialogDescription>{t('projects.workspaceUpgrade.conflictBody')}</AlertDialogDescription>}
        <WorkspaceSelectedDirectory path={state?.rootPath} />
      </AlertDialogHeader>
      {decision && counts ? <AlertDialogDescription asChild>{counts}</AlertDialogDescription> : counts}
      {decision ? (
        <AlertDialogFooter>
          <Button variant="secondary" disabled={busy} onClick={() => setDecision(null)}>
            {t('projects.workspaceUpgrade.back')}
          </Button>
          <Button loading={busy} onClick={() => void confirm(decision)}>
            {t(decision === 'restore_client' ? 'projects.workspaceUpgrade.restore' : 'projects.workspaceUpgrade.filesystem')}
          </Button>
        </AlertDialogFooter>
      ) : (
        <>
          <RadioChoiceGroup
            label={t('projects.workspaceUpgrade.conflictTitle')}
            value={selection}
            onChange={setSelection}
            disabled={busy}
            options={[
              {
                value: 'restore_client',
                title: t('projects.workspaceUpgrade.restore'),
                description: t('projects.workspaceUpgrade.restoreBody'),
              },
              {
                value: 'use_filesystem',
                title: t('projects.workspaceUpgrade.filesystem'),
                description: t('projects.workspaceUpgrade.filesystemBody'),
              },
            ]}
          />
          <AlertDialogFooter>
            <Button variant="secondary" disabled={busy} onClick={onReselect}>
              {t('projects.workspaceUpgrade.reselect')}
            </Button>
            <Button disabled={busy} onClick={() => setDecision(selection)}>
              {t('common.actions.confirm')}
            </Button>
          </AlertDialogFooter>
        </>
      )}
    </>
  )
}

/**
 * Takes unknown data without failing: a side that isn't a record gives four zeros, and a missing
 * count becomes 0. So { projectCount: 4 } yields 4, 0, 0, 0. Numeric strings are converted.
 */
function readCounts(side: unknown): Record<string, number> {
  const names = ['projectCount', 'worldCount', 'nodeCount', 'worldAssetCount']
  return Object.fromEntries(names.map((name) => [name, isRecord(side) ? Number(side[name] ?? 0) : 0]))
}
