/*
 * Draws the whole workspace window: a rail shell around one view chosen from the current
 * navigation location. useWorkspaceNavigation holds that location, content() turns it into a view,
 * and the callbacks given to the view and the rail turn clicks back into navigation. Rail commands
 * run through leave, so an open World can hold them up by way of the shared leaveGuard ref.
 * Project changes go through mutations, and only creation has extra steps here: a lock, a unique
 * name and a retry once a folder is there.
 */
import { Suspense, useRef } from 'react'
import type { AccountUser } from '#bridge/auth'
import type { LocalProject } from '#schema/records/project'
import { createUniqueNumberedName } from '../../foundation/controls'
import { isWorkspaceWriteRequired } from '../../foundation/errors'
import { useI18n } from '../../foundation/texts/i18n'
import { ArrivingContent } from '../home/arriving-content'
import { FolderInvitation } from '../home/folder-invitation'
import { ProjectHome } from '../home/project-home'
import { useEntityNaming } from '../home/use-entity-naming'
import {
  useCreateProjectMutation,
  useRenameProjectMutation,
  useSetProjectActiveWorldMutation,
  useTouchProjectMutation,
} from '../../library/projects/project-mutations'
import { useProjectStateQuery } from '../../library/projects/project-queries'
import { useAuth } from '../../library/account/account-context'
import { NoCloudDialog } from '../../library/account/no-cloud-dialog'
import { captureAnalyticsEvent } from '../../library/analytics/analytics'
import { ClientBannerCarousel } from '../../library/cloud/client-banner-carousel'
import { type LeaveGuard, useInterfaceParts } from '../../library/interface-parts'
import { ProviderSettingsLink } from '../../library/providers/provider-settings-link'
import { DesktopAppShell, type ShellSection } from '../rail/desktop-app-shell'
import { RecycleBinPage } from '../recycle-bin/recycle-bin-page'
import { LocalWorkspaceGate } from '../../library/workspace-folder/local-workspace-gate'
import { useLocalWorkspaceFolder } from '../../library/workspace-folder/workspace-folder-context'
import { ANONYMOUS } from './active-workspace-view'
import { useDeletedProjectNotice } from './use-deleted-project-notice'
import { useProviderSettingsVisit } from './use-provider-settings-visit'
import { useWorkspaceNavigation } from './use-workspace-navigation'

/**
 * One shared array keeps the identity of the list stable while the query has no data. A literal in
 * the fallback would be a new array on each render.
 */
const NO_PROJECTS: readonly LocalProject[] = []

/** Decides which view fills the window. It begins anew with every account. */
export function WorkspaceApp({ user }: { user: AccountUser | null }) {
  const { t } = useI18n()
  const { openDialog } = useAuth()
  const parts = useInterfaceParts()
  const accountKey = user?.id ?? ANONYMOUS
  const { data: projectState, isPending, isLoadingError, refetch } = useProjectStateQuery()
  const projects = projectState?.projects ?? NO_PROJECTS
  const navigation = useWorkspaceNavigation({ accountKey, signedIn: user !== null, projectState })
  const { view, homeSection, project, navigate, navigateBack } = navigation
  useDeletedProjectNotice(view, project, accountKey)
  const { visit: providerVisit, open: openProviderSettings } = useProviderSettingsVisit(navigation)

  const { mutateAsync: createProject } = useCreateProjectMutation()
  const { mutateAsync: renameProject } = useRenameProjectMutation()
  // The list goes in as a function, so it is read when the naming needs it and not when the hook
  // is set up.
  const namingOf = useEntityNaming<LocalProject>(
    'project',
    () => projects,
    (renamed, name) => renameProject({ project: renamed, name }),
  )
  const { mutateAsync: setProjectActiveWorld } = useSetProjectActiveWorldMutation()
  const { mutate: touchProject } = useTouchProjectMutation()
  const { goOnWithFolder } = useLocalWorkspaceFolder()
  // A ref changes at once, so a second click before the next render already finds the lock closed.
  // State would still show the old value to that click.
  const creating = useRef(false)
  const leaveGuard = useRef<LeaveGuard>(null)
  // With a guard in place the step is only handed over, and the guard decides whether and when it
  // runs. Without one it runs immediately.
  const leave = (step: () => void) => (leaveGuard.current ? leaveGuard.current(step) : step())

  // Makes a project, blank or from a World, and enters it. The retry passes the freshly fetched
  // list as known, because this closure still holds the projects of its own render; if the fetch
  // brings no data, the default applies again. Calls made while a creation is under way are
  // dropped.
  async function create(worldId?: string, known = projects) {
    if (creating.current) return
    creating.current = true
    try {
      const names = known.map(({ name }) => name)
      const name = createUniqueNumberedName(t('projects.defaultName'), names)
      // A blank project is asked for with a bare name, one from a World with an object that
      // carries both values.
      const created = await createProject(worldId === undefined ? name : { name, worldId })
      navigation.enterCreatedProject(created.id)
      captureAnalyticsEvent('project created', { source: worldId === undefined ? 'blank' : 'world' })
    } catch (error) {
      // The user has been told already.
      const tryAgain = () => void refetch().then(({ data }) => create(worldId, data?.projects))
      // The folder may bring projects along.
      if (isWorkspaceWriteRequired(error)) goOnWithFolder(tryAgain)
    } finally {
      // A failure has to open the lock too, or no later attempt would get past the first check.
      // The retry waits for its refetch before it calls create, so it finds the lock open even
      // when it is started from within the catch block.
      creating.current = false
    }
  }

  // The order of the checks decides the view, and home is what remains. A project location whose
  // project is not found ends there, and a profile without a user passes its own branch by.
  function content() {
    // navigateBack accepts an optional location, so this wrapper keeps whatever a button passes to
    // its handler from being taken for one.
    const back = () => navigateBack()
    if (view.kind === 'world') {
      const { worldId, returnSection } = view
      // A World opened from the section 'all' names home as its place to return to, any other
      // names the list of worlds.
      const close = () => navigateBack({ kind: returnSection === 'all' ? 'home' : 'worlds' })
      return (
        <parts.World key={worldId} worldId={worldId} leaveGuardRef={leaveGuard} onClose={close} onCreateProject={(id) => void create(id)} />
      )
    }
    if (view.kind === 'profile' && user) return <parts.Profile user={user} onBack={back} />
    if (view.kind === 'settings') {
      // A new visit number changes the key, so React mounts the settings afresh and the requested
      // capability takes effect even if they were open already.
      return <parts.Settings key={providerVisit?.number} providersFor={providerVisit?.capability} onBack={back} />
    }
    if (view.kind === 'trash') return <RecycleBinPage onBack={back} />
    if (project) {
      // The key gives each project its own mounted view, so state from one project can't show up
      // in the next.
      return (
        <parts.Project
          key={project.id}
          project={project}
          accountKey={accountKey}
          onBack={() => navigate({ kind: 'projects' })}
          onRename={(renamed, name) => namingOf(renamed).onRename(name)}
          onActiveWorldChange={(changed, worldId) => setProjectActiveWorld({ project: changed, worldId })}
          onTouch={(projectId) => {
            // The view reports only an id while the mutation takes the record. An id that has left
            // the list is passed over.
            const touched = projects.find(({ id }) => id === projectId)
            if (touched) touchProject(touched)
          }}
        />
      )
    }
    // isLoadingError holds only when the first load failed. A failed refetch leaves the earlier
    // projects on screen and offers no retry here.
    return (
      <ProjectHome
        projects={projects}
        starterProjectId={projectState?.starterProjectId ?? null}
        section={homeSection}
        isLoading={isPending}
        onRetryLoading={isLoadingError ? refetch : undefined}
        banners={
          <>
            {user && <FolderInvitation />}
            {user && <ArrivingContent />}
            <ClientBannerCarousel placement={homeSection === 'projects' ? 'projects' : 'home'} />
          </>
        }
        onCreateProject={() => void create()}
        onOpenProject={(projectId) => {
          captureAnalyticsEvent('project opened', { source: 'library' })
          navigate({ kind: 'project', projectId })
        }}
        onOpenWorld={(worldId) => {
          captureAnalyticsEvent('world opened', { source: 'library' })
          // A World can return only to 'all' or 'worlds', so one opened while the section is
          // 'projects' gets 'worlds'.
          navigate({ kind: 'world', worldId, returnSection: homeSection === 'all' ? 'all' : 'worlds' })
        }}
        onBack={back}
        onViewAllProjects={() => navigate({ kind: 'projects' })}
        onViewAllWorlds={() => navigate({ kind: 'worlds' })}
      />
    )
  }

  // Without a user the profile command opens the sign-in dialog and skips the guard, since the
  // current view stays. Profile and settings bypass the content gate of the workspace folder.
  return (
    <ProviderSettingsLink value={openProviderSettings}>
      <DesktopAppShell
        section={sectionOf(view.kind, project !== undefined, homeSection)}
        user={user}
        onOpenHome={() => leave(navigation.openHome)}
        onOpenProjects={() => leave(() => navigate({ kind: 'projects' }))}
        onOpenProject={(projectId) => leave(() => navigate({ kind: 'project', projectId }))}
        onOpenWorlds={() => leave(() => navigate({ kind: 'worlds' }))}
        onOpenTrash={() => leave(() => navigate({ kind: 'trash' }))}
        onOpenSettings={() => leave(() => navigate({ kind: 'settings' }))}
        onOpenProfile={() => (user ? leave(() => navigate({ kind: 'profile' })) : openDialog())}
      >
        <LocalWorkspaceGate bypassContentGate={view.kind === 'profile' || view.kind === 'settings'}>
          {/* A view may bring its code along only when it is opened. */}
          <Suspense>{content()}</Suspense>
        </LocalWorkspaceGate>
        <parts.ConversationUpgrade accountKey={accountKey} projects={projects} />
      </DesktopAppShell>
      <NoCloudDialog onUseOwnKeys={() => leave(() => openProviderSettings())} />
    </ProviderSettingsLink>
  )
}

/**
 * Picks the rail entry to mark, following the same precedence as content(). A project location
 * without its project falls through to the home section: with 'projects' the result is 'projects',
 * with 'all' it is 'home'.
 */
function sectionOf(
  view: ReturnType<typeof useWorkspaceNavigation>['view']['kind'],
  showsProject: boolean,
  homeSection: ReturnType<typeof useWorkspaceNavigation>['homeSection'],
): ShellSection {
  if (view === 'world') return 'worlds'
  if (view === 'profile' || view === 'settings' || view === 'trash') return view
  if (showsProject) return 'project'
  return homeSection === 'all' ? 'home' : homeSection
}
