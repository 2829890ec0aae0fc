/*
 * Shows the head of a world's workspace: its name, which can be edited in place, and the actions
 * on the world as a whole. The upper component holds the mutations and their progress and gives
 * its buttons as children to the bar below. That bar needs no world, so it can also stand there
 * alone while one is being read. Renaming and the choice of style go through the same edit
 * wrapper, whereas rescanning and exporting change nothing that it has to record.
 */
import { FileOutput, Globe, RefreshCw } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { WorldBundle } from '#schema/records/world'
import { WorldStyleBindingControl } from '../asset-controls'
import { Button } from '../foundation/controls'
import { DialogDescription, DialogTitle } from '../foundation/overlays'
import { EditableWorkspaceTitle, WorkspaceHeaderBar, WorkspaceHeaderIdentity } from '../foundation/page-chrome'
import { useI18n } from '../foundation/texts/i18n'
import { localStore } from '../library/local-store'
import { type PackageFeedback, PackageFeedbackDialog } from '../library/projects/package-feedback-dialog'
import { useWorldExport } from '../library/worlds/use-world-export'
import { useIsExportingWorld, useUpdateWorldMutation } from '../library/worlds/world-mutations'
import { useWorldEdits } from '../workbench/editing/use-world-edits'
import { PersonalSyncStatus } from './personal-sync-status'
import { useFailureToast } from './use-failure-toast'
import { useSingleRun } from './use-single-run'

export interface HeaderFrame {
  /** The workspace fills a dialog, which the header then names and closes. */
  showDialogClose?: boolean | undefined
  /**
   * Without it, and outside a dialog, the bar gets no label for closing.
   */
  onClose?: (() => void) | undefined
}

export function WorldAssetHeader({ bundle, ...frame }: HeaderFrame & { bundle: WorldBundle }) {
  const { t } = useI18n()
  const tellFailure = useFailureToast()
  const { id, name } = bundle.world
  const worldUpdate = useUpdateWorldMutation(id)
  const editWorld = useWorldEdits(id)
  // Filled by the export through the setter it is given, and set back to null when the dialog is
  // closed.
  const [feedback, setFeedback] = useState<PackageFeedback | null>(null)
  const exportWorld = useWorldExport(setFeedback)
  const exporting = useIsExportingWorld()
  const rescan = useSingleRun()
  // Failures end here, which is why the button can ignore the promise. Where there is no local
  // store, the run simply finishes without a scan. A second click during a scan is dropped by the
  // single run.
  const rescanWorld = () =>
    rescan
      .run(async () => localStore()?.rescanLocalWorkspaceFolder())
      .catch((error) => tellFailure(error, 'projects.workspaceFolder.scanFailed'))

  // Long names aren't cut off here. A failed renaming is told by the mutation's own callback; the
  // promise is returned without being caught, so the failure isn't hidden from the title field.
  const title = (
    <EditableWorkspaceTitle
      value={name}
      truncate={false}
      labels={{ edit: t('common.actions.rename'), confirm: t('common.actions.save') }}
      onRename={(typed) => editWorld(() => worldUpdate.mutateAsync({ name: typed }, { onError: (error) => tellFailure(error) }))}
    />
  )
  return (
    <>
      <WorldHeaderBar {...frame} name={name} title={title}>
        <Button type="button" variant="ghostSecondary" iconLeft={<RefreshCw />} loading={rescan.running} onClick={() => void rescanWorld()}>
          {t('common.actions.rescan')}
        </Button>
        <PersonalSyncStatus worldId={id} />
        <Button type="button" variant="ghostSecondary" iconLeft={<FileOutput />} loading={exporting} onClick={() => void exportWorld(id)}>
          {t('worlds.actions.exportWorld')}
        </Button>
        <span className="mx-1 h-5 w-px bg-border" />
        <WorldStyleBindingControl bundle={bundle} editWorld={editWorld} />
      </WorldHeaderBar>
      <PackageFeedbackDialog feedback={feedback} onClose={() => setFeedback(null)} />
    </>
  )
}

interface WorldHeaderBarProps extends HeaderFrame {
  /** Without it, it is the header of a world that isn't there, or not yet. */
  name?: string
  /**
   * Takes the place of the plain heading, and the subtitle goes away with it.
   */
  title?: ReactNode
  children?: ReactNode
}

/**
 * In a dialog, the title and description are also given as hidden text for screen readers. They
 * use the plain heading, since the visible title may be an editable field instead of text.
 */
export function WorldHeaderBar({ name, title, children, showDialogClose, onClose }: WorldHeaderBarProps) {
  const { t } = useI18n()
  const subtitle = t('worlds.library.subtitle')
  // A world that is still being read has no name, so the general title of the library stands in.
  const heading = name ?? t('worlds.library.title')
  return (
    <WorkspaceHeaderBar
      className="border-b-0 px-0"
      backLabel={t('common.actions.back')}
      closeLabel={showDialogClose || onClose ? t('common.actions.close') : undefined}
      onClose={onClose}
      actions={children}
      leading={
        <>
          {showDialogClose && <DialogTitle className="sr-only">{heading}</DialogTitle>}
          {showDialogClose && <DialogDescription className="sr-only">{subtitle}</DialogDescription>}
          <WorkspaceHeaderIdentity icon={Globe} iconVariant="plain" title={title ?? heading} description={!title && subtitle} />
        </>
      }
    />
  )
}
