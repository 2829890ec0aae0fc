/*
 * Shows the library: sorts projects and worlds, cuts both lists short in the mixed section, and
 * lays them on one surface where they can be selected together. The ids of what is shown, projects
 * first, go into the selection; its ids then pick the selected entities out of the full lists for
 * the batch, which deletes and exports them. Opening goes back to the caller through the callbacks
 * in the props. The dialogs stand beside the surface and work on the same batch, import and action
 * objects as the lists, so their state outlives a change of section.
 */
import { useQueryClient } from '@tanstack/react-query'
import { ArrowRight } from 'lucide-react'
import { type CSSProperties, type KeyboardEvent, type ReactNode, useLayoutEffect, useMemo, useRef, useState } from 'react'
import type { LocalProject } from '#schema/records/project'
import { Button } from '../../foundation/controls'
import { type MarqueeItemRect, MarqueeSelectionSurface } from '../../foundation/selection'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { CollectionBatchBar } from '../../library/collections/collection-batch-bar'
import { LibraryViewModeControl } from '../../library/collections/library-view-mode-control'
import { type PackageFeedback, PackageFeedbackDialog } from '../../library/projects/package-feedback-dialog'
import { ProjectActionDialogs } from '../../library/projects/project-actions'
import { useProjectActionController } from '../../library/projects/use-project-action-controller'
import { useWorldsQuery } from '../../library/worlds/world-queries'
import { createKnownCovers } from './cover-queries'
import { HomeBatchDeleteDialog, HomeBatchSelectionActions } from './home-batch-actions'
import { countHomeProjects, countHomeWorlds, useHomeGridColumnCount } from './home-grid'
import { HomeProjects } from './home-projects'
import { projectSelectionId, worldSelectionId } from '../../library/collections/home-selection'
import { HomeWorlds } from './home-worlds'
import { sortLibraryEntities } from './library-sort'
import { LibrarySortSelect } from './library-sort-select'
import { ProjectPackageConflictDialog } from './project-package-conflict-dialog'
import { useHomeBatch } from './use-home-batch'
import { useHomeSelection } from '../../library/collections/use-home-selection'
import { useLibraryDisplay } from './use-library-display'
import { useProjectPackageImport } from './use-project-package-import'
import { useWorkspaceMarker } from './use-workspace-marker'
import { useWorldActions } from './use-world-actions'
import { WorldDeleteDialog, WorldImportModeDialog } from './world-dialogs'
import { HomeLoadFailure } from './home-load-failure'
import './home.css'

export type HomeSectionName = 'all' | 'projects' | 'worlds'

/**
 * The whole object is also spread into both lists, and what follows the spread wins. HomeProjects
 * thus gets the shown projects as projects and the full list as allProjects, and HomeWorlds gets
 * the loading state of the worlds in place of the one given here.
 */
export interface ProjectHomeProps {
  projects: readonly LocalProject[]
  /**
   * For the cut in the mixed section it matters whether this is null, not which project it names.
   */
  starterProjectId: string | null
  /** All gives a view of both, the others list everything of one kind. */
  section: HomeSectionName
  /** The list of projects isn't there yet. */
  isLoading?: boolean
  /** Given while the list of projects could not be read. */
  onRetryLoading?: (() => unknown) | undefined
  /** Stands above the library. */
  banners?: ReactNode
  onCreateProject: () => void
  onOpenProject: (projectId: string) => void
  onOpenWorld: (worldId: string) => void
  onBack: () => void
  onViewAllProjects: () => void
  onViewAllWorlds: () => void
}

/** The first view: the user's projects and worlds. */
export function ProjectHome(props: ProjectHomeProps) {
  const { projects, starterProjectId, section, isLoading = false, banners, onOpenProject, onOpenWorld } = props
  const { t } = useI18n()
  const { viewMode, sortField, formatDate, chooseViewMode, chooseSortField } = useLibraryDisplay()
  // isLoadingError is true when the first read failed. A later read that fails leaves the worlds
  // already there on show instead of the failure notice.
  const { data: worlds = [], isPending: worldsLoading, isLoadingError: worldsFailed, refetch: readWorlds } = useWorldsQuery()
  // The same number sets the CSS variable of the grid and the length of the cut lists, so the two
  // have to come from one place to fit each other.
  const columns = useHomeGridColumnCount()
  const markerOf = useWorkspaceMarker()
  const cache = useQueryClient()
  // The initializer runs once per mount, so the lists share one object across renders and
  // sections. Made in the body, it would start anew with each render.
  const [knownCovers] = useState(() => createKnownCovers(cache))

  // Sorting comes before cutting: the mixed section then shows the first entries in the chosen
  // order, not a sorted handful of arbitrary ones.
  const sortedProjects = useMemo(() => sortLibraryEntities(projects, sortField), [projects, sortField])
  const sortedWorlds = useMemo(() => sortLibraryEntities(worlds, sortField), [worlds, sortField])
  // The mixed section shows as many as the grid has room for, the projects section shows them all,
  // and the worlds section none. Being empty there also keeps projects out of orderedIds, and so
  // out of "select all".
  const shownProjects = useMemo(() => {
    if (section === 'worlds') return []
    return section === 'all' ? sortedProjects.slice(0, countHomeProjects(columns, starterProjectId !== null)) : sortedProjects
  }, [section, sortedProjects, columns, starterProjectId])
  const shownWorlds = useMemo(() => {
    if (section === 'projects') return []
    return section === 'all' ? sortedWorlds.slice(0, countHomeWorlds(columns)) : sortedWorlds
  }, [section, sortedWorlds, columns])
  // Projects stand before worlds here because they are rendered in that order below. The two id
  // functions keep the kinds apart in one set. Whatever is not shown is not in this list.
  const orderedIds = useMemo(
    () => [...shownProjects.map(projectSelectionId), ...shownWorlds.map(worldSelectionId)],
    [shownProjects, shownWorlds],
  )

  const selection = useHomeSelection(orderedIds)
  // Taken from the full lists, so these keep the order in which the entities came in, not the
  // chosen sort order. An id whose entity is gone matches nothing and drops out.
  const selectedProjects = projects.filter((project) => selection.ids.has(projectSelectionId(project)))
  const selectedWorlds = worlds.filter((world) => selection.ids.has(worldSelectionId(world)))
  const batch = useHomeBatch(selectedProjects, selectedWorlds)
  // Covers the open question as well as the running deletion. Meanwhile the surface is disabled
  // and Enter opens nothing, so the selection can't be changed there under the question.
  const batchDeleting = batch.deleteTarget !== null || batch.deleting
  const [sectionBefore, setSectionBefore] = useState(section)
  // State is set while rendering, so React renders again before the old question can appear over
  // the new section. The new section must be stored, or the condition would stay true and the
  // rendering would never settle. A deletion already running is not interrupted, as cancelDelete
  // then does nothing.
  if (section !== sectionBefore) {
    setSectionBefore(section)
    batch.cancelDelete()
  }

  // Project imports and world actions report into this one state, so a newer message takes the
  // place of an older one.
  const [packageFeedback, setPackageFeedback] = useState<PackageFeedback | null>(null)
  const projectController = useProjectActionController()
  const projectImport = useProjectPackageImport(setPackageFeedback)
  const worldActions = useWorldActions(setPackageFeedback)

  // State rather than a ref, so that the element's arrival renders again and the lists and the
  // effect below receive it.
  const [surface, setSurface] = useState<HTMLElement | null>(null)
  // Handed to the lists, and read when the surface asks for it in a section of one kind. As long
  // as it is null the surface gets no rectangles. The mixed section passes no such function at
  // all.
  const itemRects = useRef<(() => readonly MarqueeItemRect[]) | null>(null)
  // Each list begins at its top, however far the last one was scrolled. The first one is there, and asking would lay out the page.
  const scrolledSection = useRef(section)
  // A layout effect runs before the browser paints, so the new list isn't seen at the old position
  // first. Going from 'all' to 'worlds' finds 'all' in the ref, scrolls and stores 'worlds'; a run
  // caused by the surface alone finds equal names and leaves the position as it is.
  useLayoutEffect(() => {
    if (scrolledSection.current !== section) surface?.scrollTo(0, 0)
    scrolledSection.current = section
  }, [surface, section])

  // Opens the selected entity when the surface itself has the focus. Enter on a button or card
  // inside it has another target and keeps its own meaning. With two or more selected, or none,
  // the event goes on untouched.
  function openSelectedOnEnter(event: KeyboardEvent) {
    if (event.key !== 'Enter' || event.defaultPrevented || batchDeleting || event.target !== surface) return
    const [project, world] = [selectedProjects[0], selectedWorlds[0]]
    if (selection.ids.size !== 1) return
    event.preventDefault()
    event.stopPropagation()
    if (project) onOpenProject(project.id)
    else if (world) onOpenWorld(world.id)
  }

  const settings = { viewMode, sortField, formatDate, markerOf, selection, knownCovers }
  const display = (
    <>
      <LibraryViewModeControl value={viewMode} onValueChange={chooseViewMode} />
      <LibrarySortSelect value={sortField} onValueChange={chooseSortField} />
    </>
  )
  // Sorted by updatedAt whatever order the user chose, so the button for continuing doesn't change
  // with the sort field. Without projects the result is undefined and the button is left out.
  const [latestProject] = useMemo(() => sortLibraryEntities(projects, 'updatedAt'), [projects])
  const list = { columns, settings, display, surface, itemRects }

  return (
    <main className="home">
      <h1 className="sr-only">{t('appShell.hero.library')}</h1>
      <MarqueeSelectionSurface
        ref={setSurface}
        aria-label={t('appShell.hero.library')}
        data-view={viewMode}
        className="home-surface"
        style={{ '--home-columns': columns } as CSSProperties}
        orderedIds={orderedIds}
        selectedIds={selection.ids}
        onSelectionChange={selection.update}
        onDeleteSelection={batch.requestDelete}
        disabled={batchDeleting}
        getItemRects={section === 'all' ? undefined : () => itemRects.current?.() ?? []}
        onKeyDown={openSelectedOnEnter}
      >
        {section !== 'worlds' && banners}
        {section === 'all' && (
          <div className="home-bar">
            {latestProject && (
              <Button
                type="button"
                variant="secondary"
                iconRight={<ArrowRight size={16} />}
                className="max-w-72"
                onClick={() => onOpenProject(latestProject.id)}
              >
                <span className="truncate leading-normal">
                  {t('appShell.hero.continueProject')} · {latestProject.name}
                </span>
              </Button>
            )}
            {display}
          </div>
        )}
        {section !== 'worlds' && props.onRetryLoading && <HomeLoadFailure of="projects" onRetry={props.onRetryLoading} />}
        {section !== 'worlds' && !props.onRetryLoading && (
          <HomeProjects
            {...props}
            {...list}
            allProjects={projects}
            projects={shownProjects}
            isLoading={isLoading}
            controller={projectController}
            packageImport={projectImport}
          />
        )}
        {section !== 'projects' && worldsFailed && <HomeLoadFailure of="worlds" onRetry={readWorlds} />}
        {section !== 'projects' && !worldsFailed && (
          <HomeWorlds {...props} {...list} allWorlds={worlds} worlds={shownWorlds} isLoading={worldsLoading} actions={worldActions} />
        )}
      </MarqueeSelectionSurface>
      {selection.active && (
        <CollectionBatchBar className="home-batch">
          <HomeBatchSelectionActions
            kind={selectedProjects.length > 0 || section === 'projects' ? 'projects' : 'worlds'}
            summary={countSelected()}
            selectedCount={selection.ids.size}
            deleteLoading={batch.deleting}
            exportLoading={batch.exporting}
            allSelected={selection.ids.size === orderedIds.length}
            onSelectAll={() => selection.update(new Set(orderedIds))}
            onClear={selection.clear}
            onDelete={batch.requestDelete}
            onExport={() => void batch.exportSelected()}
          />
        </CollectionBatchBar>
      )}
      <HomeBatchDeleteDialog
        target={batch.deleteTarget}
        selectedCount={batch.deleteTarget === 'worlds' ? selectedWorlds.length : selectedProjects.length}
        deleteLoading={batch.deleting}
        onOpenChange={(open) => !open && batch.cancelDelete()}
        onConfirm={() => void batch.confirmDelete()}
      />
      <WorldDeleteDialog actions={worldActions} />
      <WorldImportModeDialog actions={worldActions} />
      <ProjectPackageConflictDialog packageImport={projectImport} />
      <PackageFeedbackDialog feedback={packageFeedback} onClose={() => setPackageFeedback(null)} />
      <ProjectActionDialogs controller={projectController} />
    </main>
  )

  // Words the number of selected items by kind. Two projects and one world give the mixed text
  // with 3; one project alone gives projects.selection.countOne; four worlds give
  // worlds.listSelection.countMany.
  function countSelected(): string {
    const count = selection.ids.size
    if (selectedProjects.length > 0 && selectedWorlds.length > 0) return interpolateMessage(t('worlds.selection.count'), { count })
    const texts = selectedProjects.length > 0 ? 'projects.selection' : 'worlds.listSelection'
    return interpolateMessage(t(`${texts}.${count === 1 ? 'countOne' : 'countMany'}`), { count })
  }
}
