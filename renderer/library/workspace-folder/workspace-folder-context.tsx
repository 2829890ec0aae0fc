/*
 * Shares the workspace folder's state and actions with the components below it, and tells the user
 * about trouble with the folder. A session object holds the state outside React; the provider
 * subscribes to it, starts it on mount and turns its changes into toasts. The dialogs for choosing
 * a folder and settling a conflict are rendered here too, next to the children, so any view can
 * have them opened through the shared actions.
 */
import {
  createContext,
  type ReactNode,
  useContext,
  useEffect,
  useEffectEvent,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import { CanStorePosters } from '../../foundation/media'
import { useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { localStore } from '../local-store'
import { describeFolderObstacle, localWorkspaceErrorMessage } from './local-workspace-error-message'
import { takesChanges, type WorkspaceFolderActions, WorkspaceFolderSession, type WorkspaceFolderView } from './workspace-folder-session'
import { WorkspaceRecoveryDialogs } from './workspace-recovery-dialogs'

export interface LocalWorkspaceFolderContextValue
  extends Pick<WorkspaceFolderView, 'state' | 'initialized' | 'busy'>,
    WorkspaceFolderActions {}

/**
 * Null marks a place outside the provider, which the two hooks at the end treat differently.
 */
const LocalWorkspaceFolderContext = createContext<LocalWorkspaceFolderContextValue | null>(null)

/** One notice at a time about changes that the folder doesn't take. */
const NOTICE_ID = 'workspace-write-required'
/** Stays until the folder has followed the studio again. */
const OBSTACLE_ID = 'workspace-folder-obstacle'
const GOING_ON_ID = 'workspace-folder-going-on'
/** When work on many files needs an explanation. */
const LONG_MS = 8000
const GOING_ON_SHOWN_MS = 8000

export function LocalWorkspaceFolderProvider({ children }: { children: ReactNode }) {
  const { t } = useI18n()
  // The initializer runs on mount and not with each render, so the subscription and the actions
  // stay with one session.
  const [session] = useState(() => new WorkspaceFolderSession(localStore()))
  const { state, initialized, busy, choosePromptOpen, conflictOpen, refusal } = useSyncExternalStore(session.subscribe, session.getView)
  // What start returns becomes the effect's cleanup, so it ends with the provider.
  useEffect(() => session.start(), [session])

  const rescan = () =>
    void session.actions
      .rescanFolder()
      .catch((error) => appToast.errorFrom(error, localWorkspaceErrorMessage(error, t, 'projects.workspaceFolder.scanFailed')))
  const action = { label: t('projects.workspaceFolder.rescan'), onClick: rescan }
  // An effect event sees the current language and action without being a dependency. The effect
  // below therefore runs for a new refusal only, and not when the language changes.
  const tellRefusal = useEffectEvent((notice: 'working' | 'failed') => {
    if (notice === 'working') appToast.info(t('projects.workspaceFolder.initializationWorking'), { id: NOTICE_ID })
    else appToast.error(t('projects.workspaceFolder.syncFailed'), { id: NOTICE_ID, action })
  })
  useEffect(() => {
    if (refusal) tellRefusal(refusal.notice)
  }, [refusal])

  // Exists only in the status error. While the folder is scanned again it is undefined, although
  // the trouble may well remain.
  const obstacle = state?.status === 'error' ? describeFolderObstacle(state, t) : undefined
  const obstacleId = obstacle?.id
  const hasFollowed = state?.status === 'ready'
  /** The folder is tried again every few seconds, and a notice that was put aside would come back each time. */
  const toldObstacle = useRef<string>(undefined)
  useEffect(() => {
    // The user wants to know what comes of it.
    if (busy) toldObstacle.current = undefined
  }, [busy])
  const tellObstacle = useEffectEvent(() => {
    if (!obstacle || toldObstacle.current === obstacle.id) return
    toldObstacle.current = obstacle.id
    appToast.error(obstacle.text, { id: OBSTACLE_ID, duration: Number.POSITIVE_INFINITY, action })
  })
  // Scanning is neither an obstacle nor ready, so it leaves both the notice and the memory of it
  // alone. The sequence error, scanning, error with one id thus tells once; ready clears both, and
  // the same obstacle would be told anew.
  useEffect(() => {
    if (obstacleId) tellObstacle()
    else if (hasFollowed) {
      toldObstacle.current = undefined
      appToast.dismiss(OBSTACLE_ID)
    }
  }, [obstacleId, hasFollowed])

  // Progress is still reported although the start is over. As a boolean it keeps the timer below
  // running while the percentages change; it is cancelled when the work ends or fails.
  const goesOn = state?.status !== 'error' && state?.initializing === false && state.initializationProgress !== null
  const tellGoingOn = useEffectEvent(() => {
    const text = interpolateMessage(t('projects.workspaceFolder.goingOn'), { folder: state?.rootPath ?? '' })
    appToast.info(text, { id: GOING_ON_ID, duration: GOING_ON_SHOWN_MS })
  })
  useEffect(() => {
    if (!goesOn) return
    const timer = setTimeout(tellGoingOn, LONG_MS)
    return () => clearTimeout(timer)
  }, [goesOn])

  // Leaves out the flags of the dialogs, so opening or closing one doesn't by itself render every
  // user of the context again.
  const folder = useMemo(() => ({ state, initialized, busy, ...session.actions }), [state, initialized, busy, session])
  return (
    <LocalWorkspaceFolderContext value={folder}>
      <CanStorePosters value={takesChanges({ state, initialized })}>{children}</CanStorePosters>
      <WorkspaceRecoveryDialogs
        state={state}
        busy={busy}
        choosePromptOpen={choosePromptOpen}
        onCloseChoosePrompt={() => session.closeChoosePrompt()}
        conflictOpen={conflictOpen}
        onCloseConflict={() => session.closeConflict()}
        chooseFolder={session.actions.chooseFolder}
        resolveConflict={session.actions.resolveConflict}
      />
    </LocalWorkspaceFolderContext>
  )
}

export function useLocalWorkspaceFolder(): LocalWorkspaceFolderContextValue {
  const folder = useOptionalLocalWorkspaceFolder()
  if (!folder) throw new Error('useLocalWorkspaceFolder must be used inside LocalWorkspaceFolderProvider.')
  return folder
}

/**
 * For components that may also stand outside the provider; they have to handle null themselves.
 */
export function useOptionalLocalWorkspaceFolder(): LocalWorkspaceFolderContextValue | null {
  return useContext(LocalWorkspaceFolderContext)
}
