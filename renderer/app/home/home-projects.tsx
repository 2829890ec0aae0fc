/*
 * Draws the projects section: a header with the import and either the display controls or the way
 * to the full list, and the items below. The items are driven by a list of string ids, in which
 * 'create', 'starter' and placeholders stand beside the selection ids of projects, and renderItem
 * turns each id into its element. Creating, opening and importing go to handlers from the props,
 * while renaming uses a mutation of its own.
 */
import { ArrowRight, FolderOpen } from 'lucide-react'
import { useMemo } from 'react'
import type { LocalProject } from '#schema/records/project'
import { Button } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { ListImportActions } from '../../library/collections/list-import-actions'
import { localStore } from '../../library/local-store'
import { getProjectMenuActions } from '../../library/projects/project-actions'
import { useRenameProjectMutation } from '../../library/projects/project-mutations'
import type { ProjectActionController } from '../../library/projects/use-project-action-controller'
import { HomeCreateCard, HomeCreateRow, HomeEmptyState, HomeSkeletonCard, HomeSkeletonRow } from './home-create'
import { ProjectItem } from './home-items'
import { HomeList, type HomeListProps } from './home-list'
import { HomeSection } from './home-section'
import { projectSelectionId } from '../../library/collections/home-selection'
import { StarterProjectCard } from './starter-project-card'
import { useEntityNaming } from './use-entity-naming'
import type { ProjectPackageImport } from './use-project-package-import'
import type { ProjectHomeProps } from './project-home'

interface HomeProjectsProps extends ProjectHomeProps, HomeListProps {
  /**
   * The count in the header and the names for renaming come from this list, so they don't shrink
   * when fewer projects are shown.
   */
  allProjects: readonly LocalProject[]
  /** Those that are shown. */
  projects: readonly LocalProject[]
  controller: ProjectActionController
  packageImport: ProjectPackageImport
}

/**
 * Ids that are not found in byId, which is how renderItem comes to draw a skeleton for them.
 */
const PLACEHOLDERS = ['loading:1', 'loading:2', 'loading:3']

export function HomeProjects(props: HomeProjectsProps) {
  const { allProjects, projects, isLoading, starterProjectId, section, settings, display, controller, packageImport } = props
  const { onCreateProject, onOpenProject, onBack, onViewAllProjects } = props
  const { t } = useI18n()
  const rename = useRenameProjectMutation()
  // The pool of names is all projects, whatever their workspace, while HomeWorlds narrows it to
  // one workspace.
  const namingOf = useEntityNaming<LocalProject>(
    'project',
    () => allProjects,
    (project, name) => rename.mutateAsync({ project, name }),
  )
  // The comparison with null is strict: an undefined id does not bring up the offer. Neither does
  // a list that is still loading.
  const offersStarter = !isLoading && starterProjectId === null && localStore() !== undefined
  // A Map keeps the order of insertion, so its keys give the ids in the order of the projects.
  const byId = useMemo(() => new Map(projects.map((project) => [projectSelectionId(project), project])), [projects])
  // With two projects and the starter on offer, this gives 'create', the two selection ids and
  // 'starter', four items in all.
  const ids = useMemo(
    () => ['create', ...(isLoading ? PLACEHOLDERS : byId.keys()), ...(offersStarter ? ['starter'] : [])],
    [byId, isLoading, offersStarter],
  )
  const isList = settings.viewMode === 'list'
  // 'create' is in the list in every case, so a length of 1 means that nothing else is there.
  // While loading, the three placeholders make it at least 4. The cards view keeps its create card
  // instead of the empty state.
  const isEmpty = isList && ids.length === 1
  const creation = { label: t('projects.actions.newProject'), onClick: onCreateProject }

  function renderItem(id: string) {
    if (id === 'create') return isList ? <HomeCreateRow {...creation} /> : <HomeCreateCard {...creation} />
    if (id === 'starter') return <StarterProjectCard variant={settings.viewMode} onOpenProject={onOpenProject} />
    const project = byId.get(id)
    if (!project) return isList ? <HomeSkeletonRow /> : <HomeSkeletonCard />
    return (
      <ProjectItem
        project={project}
        settings={settings}
        naming={namingOf(project)}
        actions={(onRename) => getProjectMenuActions({ controller, onRename, project, t })}
        onOpen={onOpenProject}
      />
    )
  }

  return (
    <HomeSection
      id="home-projects"
      backAction={section === 'projects' ? { label: t('common.actions.back'), onClick: () => onBack() } : undefined}
      icon={FolderOpen}
      title={t('projects.recent.title')}
      description={t('projects.recent.description')}
      count={allProjects.length}
      fixedHeader={section === 'projects'}
      viewMode={settings.viewMode}
      showsColumns={!isEmpty}
      actions={
        <ListImportActions
          importAction={{
            label: t('projects.actions.importProject'),
            loading: packageImport.busy,
            // The promise is dropped here. What the button shows while the import runs comes from
            // packageImport.busy.
            onClick: () => void packageImport.select(),
          }}
        >
          {section === 'projects' ? (
            display
          ) : (
            <Button type="button" variant="ghostSecondary" iconRight={<ArrowRight size={16} />} onClick={() => onViewAllProjects()}>
              {t('common.actions.viewAll')}
            </Button>
          )}
        </ListImportActions>
      }
    >
      {isEmpty ? (
        <HomeEmptyState {...creation} icon={FolderOpen} title={t('projects.empty.title')} description={t('projects.empty.description')} />
      ) : (
        <HomeList {...props} ids={ids} render={renderItem} />
      )}
    </HomeSection>
  )
}
