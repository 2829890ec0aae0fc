import type { LocalWorkspaceState, WorkspaceConflictResolution } from '#bridge/local-store/workspace-folder'
import {
  AlertDialog,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from '../../foundation/overlays'
import { Button } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { appToast } from '../../foundation/toasts'
import { fileManagerName } from './file-manager-name'
import { localWorkspaceErrorMessage } from './local-workspace-error-message'
import { WorkspaceConflictDialog } from './workspace-conflict-dialog'
import { WorkspaceFileManagerPreview } from './workspace-file-manager-preview'

export interface WorkspaceRecoveryDialogsProps {
  state: LocalWorkspaceState | null
  busy: boolean
  choosePromptOpen: boolean
  onCloseChoosePrompt: () => void
  conflictOpen: boolean
  onCloseConflict: () => void
  chooseFolder: () => Promise<LocalWorkspaceState | null>
  resolveConflict: (resolution: WorkspaceConflictResolution) => Promise<unknown>
}

/** What the user is asked when the workspace folder can't take a change: where it is, or which content counts. */
export function WorkspaceRecoveryDialogs({ state, chooseFolder, ...props }: WorkspaceRecoveryDialogsProps) {
  const { t } = useI18n()

  /** A chosen folder closes the dialogs by its state. */
  function choose() {
    chooseFolder().catch((error) =>
      appToast.errorFrom(error, localWorkspaceErrorMessage(error, t, 'projects.workspaceFolder.selectFailed')),
    )
  }

  return (
    <>
      <AlertDialog open={props.choosePromptOpen} onOpenChange={(open) => open || props.onCloseChoosePrompt()}>
        <AlertDialogContent>
          <AlertDialogHeader>
            <AlertDialogTitle>{t('projects.workspaceUpgrade.writeTitle')}</AlertDialogTitle>
          </AlertDialogHeader>
          <WorkspaceFileManagerPreview />
          <AlertDialogDescription className="whitespace-pre-line">
            {interpolateMessage(t(state?.legacyBrowse ? 'projects.workspaceUpgrade.body' : 'projects.workspaceUpgrade.newBody'), {
              fileManager: fileManagerName(t),
            })}
          </AlertDialogDescription>
          <AlertDialogFooter>
            <Button variant="secondary" disabled={props.busy} onClick={props.onCloseChoosePrompt}>
              {t('projects.workspaceUpgrade.later')}
            </Button>
            <Button disabled={props.busy} onClick={choose}>
              {t('projects.workspaceUpgrade.choose')}
            </Button>
          </AlertDialogFooter>
        </AlertDialogContent>
      </AlertDialog>
      <WorkspaceConflictDialog
        open={state?.status === 'conflict' && props.conflictOpen}
        state={state}
        busy={props.busy}
        onClose={props.onCloseConflict}
        onReselect={choose}
        resolveConflict={props.resolveConflict}
      />
    </>
  )
}
