/*
 * Decides what stands in place of a view, from the state that the folder's provider shares: a
 * progress cover, a screen about the folder, or the view itself. The cover comes first, then
 * conflict and unavailable, and only then the children. When the children are shown but the folder
 * can't be written, focus on a place for writing is taken away and the provider is asked for write
 * access. Views that bypass the gate skip the folder screen and the guard, and stay mounted under
 * the cover.
 */
import { Folder } from 'lucide-react'
import { type FocusEvent, type ReactNode, useEffect, useState } from 'react'
import type { LocalWorkspaceState, WorkspaceInitializationProgress } from '#bridge/local-store/workspace-folder'
import { Button, FrameProgress, Spinner } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { appToast } from '../../foundation/toasts'
import { AppearLate } from '../appear-late'
import { localWorkspaceErrorMessage } from './local-workspace-error-message'
import { useLocalWorkspaceFolder } from './workspace-folder-context'
import { WorkspaceSelectedDirectory } from './workspace-selected-directory'

export interface LocalWorkspaceGateProps {
  /** For views in which the folder itself is chosen: they are only covered while it is being read, and keep what was typed. */
  bypassContentGate?: boolean
  children: ReactNode
}

/** Shows the view only while it agrees with the workspace folder. */
export function LocalWorkspaceGate({ bypassContentGate = false, children }: LocalWorkspaceGateProps) {
  const { state, initialized, requestWrite } = useLocalWorkspaceFolder()
  // Before the first state is known the view is covered as well. A start marked as running in the
  // background doesn't cover it, so work can go on meanwhile.
  const initializing = !initialized || (state?.initializing === true && !state.backgroundInitialization)
  const cover = initializing && <InitializationCover progress={state?.initializationProgress ?? null} />

  // Hides the children instead of leaving them out, because unmounting would lose what was typed
  // in them.
  if (bypassContentGate) {
    return (
      <>
        <div hidden={initializing} className="h-full">
          {children}
        </div>
        {cover}
      </>
    )
  }
  if (cover) return cover
  if (state?.status === 'conflict' || state?.status === 'unavailable') return <FolderScreen state={state} />

  // React's focus events bubble, so this one handler on the wrapper hears of every field inside
  // it. Without a state there is no folder to wait for, and typing is left alone.
  function keepFromTyping({ target }: FocusEvent<HTMLElement>) {
    if (!state || state.writable || !isWritingPlace(target)) return
    target.blur()
    requestWrite()
  }
  return (
    <div className="h-full" onFocus={keepFromTyping}>
      {children}
    </div>
  )
}

/**
 * Textareas that can't be edited may still take focus for reading or copying, so they don't count.
 * Neither do single-line inputs. For other elements the attribute must be exactly “true”: an empty
 * one isn't recognised.
 */
function isWritingPlace(element: HTMLElement): boolean {
  if (element instanceof HTMLTextAreaElement) return !element.readOnly && !element.disabled
  return element.getAttribute('contenteditable') === 'true'
}

/** When a long beginning needs an explanation. */
const SLOW_AFTER_MS = 8000

/**
 * The timer starts when the cover is mounted, so new progress doesn't put off the explanation of a
 * slow start. It shows only where there is no count to show.
 */
function InitializationCover({ progress }: { progress: WorkspaceInitializationProgress | null }) {
  const { t } = useI18n()
  const [slow, setSlow] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setSlow(true), SLOW_AFTER_MS)
    return () => clearTimeout(timer)
  }, [])
  // Keeps the number within 0 and 100, so 120 becomes 100 and -3 becomes 0. Without progress it is
  // 5, which keeps the bar from looking empty.
  const percent = Math.round(Math.min(100, Math.max(0, progress?.percent ?? 5)))
  const description = t(
    progress ? `projects.workspaceFolder.initializationPhases.${progress.phase}` : 'projects.workspaceFolder.initializingDescription',
  )
  // A total of null or 0 gives no count, but a completed of 0 does, hence the comparison with
  // null: 0 of 40 is shown, 0 of 0 isn't.
  const counted = progress?.total && progress.completed !== null ? { completed: progress.completed, total: progress.total } : null
  return (
    <div role="status" className="absolute inset-0 z-(--z-rail) grid place-items-center bg-background">
      <AppearLate>
        <div className="appear-late grid w-80 justify-items-center gap-4">
          <Spinner size={24} className="text-fg-secondary" />
          <div className="text-center">
            <p className="text-lg font-semibold tracking-title">{t('projects.workspaceFolder.initializingTitle')}</p>
            <p className="mt-1 text-fg-secondary">{description}</p>
          </div>
          <FrameProgress label={description} value={percent / 100} />
          <div className="flex w-full justify-between gap-4 text-xs text-fg-muted tabular-nums">
            <p>
              {counted
                ? interpolateMessage(t('projects.workspaceFolder.initializationCount'), counted)
                : t(slow ? 'projects.workspaceFolder.initializationSlow' : 'projects.workspaceFolder.initializationWorking')}
            </p>
            <span>{percent}%</span>
          </div>
        </div>
      </AppearLate>
    </div>
  )
}

/**
 * Offers the review only if the state carries the conflict itself. With the status conflict but no
 * details, there is no heading and just the button to choose a folder.
 */
function FolderScreen({ state }: { state: LocalWorkspaceState }) {
  const { t } = useI18n()
  const { busy, chooseFolder, requestWrite } = useLocalWorkspaceFolder()
  const inConflict = state.status === 'conflict' && state.conflict !== null

  function choose() {
    chooseFolder().catch((error) =>
      appToast.errorFrom(error, localWorkspaceErrorMessage(error, t, 'projects.workspaceFolder.selectFailed')),
    )
  }

  return (
    <main className="grid h-full place-content-center justify-items-center gap-5 p-24 text-center">
      <div className="grid max-w-120 gap-2">
        {inConflict && <h1 className="text-xl font-semibold tracking-title">{t('projects.workspaceUpgrade.conflictTitle')}</h1>}
        {state.status === 'unavailable' && (
          <>
            <h1 className="text-xl font-semibold tracking-title">{t('projects.workspaceFolder.unavailable')}</h1>
            <p className="text-fg-secondary">
              {localWorkspaceErrorMessage(state.message, t, 'projects.workspaceFolder.errors.unavailable')}
            </p>
          </>
        )}
        <WorkspaceSelectedDirectory path={state.rootPath} />
      </div>
      {inConflict ? (
        <div className="flex gap-2">
          <Button variant="secondary" disabled={busy} onClick={choose}>
            {t('projects.workspaceUpgrade.reselect')}
          </Button>
          <Button disabled={busy} onClick={() => requestWrite()}>
            {t('projects.workspaceUpgrade.reviewChanges')}
          </Button>
        </div>
      ) : (
        <Button loading={busy} iconLeft={<Folder />} onClick={choose}>
          {t(state.rootPath ? 'projects.workspaceFolder.change' : 'projects.workspaceFolder.chooseLocalFolder')}
        </Button>
      )}
    </main>
  )
}
