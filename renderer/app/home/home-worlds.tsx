/*
 * Draws the worlds section: a header with the two ways to import and either the display controls
 * or the way to the full list, and the items below. As in the projects section, a list of string
 * ids drives the items, and renderItem turns 'create', a placeholder or a selection id into its
 * element. Unlike there, a new world is created right here: it gets a free name, is stored, and is
 * then opened.
 */
import { ArrowRight, Globe } from 'lucide-react'
import { useMemo } from 'react'
import { isDuplicateNameError } from '#schema/entity-names'
import type { WorldSummary } from '#schema/records/world'
import { Button, createUniqueNumberedName } from '../../foundation/controls'
import { isWorkspaceWriteRequired, localizeUserError } from '../../foundation/errors'
import { useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { ListImportActions } from '../../library/collections/list-import-actions'
import { captureAnalyticsEvent } from '../../library/analytics/analytics'
import { ImportWorldFromLinkAction } from '../../library/worlds/import-world-from-link-action'
import { listStoredWorlds } from '../../library/worlds/stored-worlds'
import { useCreateWorldMutation, useRenameWorldMutation } from '../../library/worlds/world-mutations'
import { useOptionalLocalWorkspaceFolder } from '../../library/workspace-folder/workspace-folder-context'
import { HomeCreateCard, HomeCreateRow, HomeEmptyState, HomeSkeletonCard, HomeSkeletonRow } from './home-create'
import { countHomeWorlds } from './home-grid'
import { WorldItem } from './home-items'
import { HomeList, type HomeListProps } from './home-list'
import { HomeSection } from './home-section'
import { worldSelectionId } from '../../library/collections/home-selection'
import type { ProjectHomeProps } from './project-home'
import { useEntityNaming } from './use-entity-naming'
import type { WorldActions } from './use-world-actions'

interface HomeWorldsProps extends ProjectHomeProps, HomeListProps {
  /**
   * The header counts these, and renaming draws its names from them, also when fewer worlds are
   * shown.
   */
  allWorlds: readonly WorldSummary[]
  /** Those that are shown. */
  worlds: readonly WorldSummary[]
  actions: WorldActions
}

export function HomeWorlds(props: HomeWorldsProps) {
  const { allWorlds, worlds, isLoading, section, columns, settings, display, actions, onOpenWorld, onBack, onViewAllWorlds } = props
  const { t } = useI18n()
  const createWorld = useCreateWorldMutation()
  const folder = useOptionalLocalWorkspaceFolder()
  const rename = useRenameWorldMutation()
  // Names are compared within the workspace of the world being renamed, so worlds in two
  // workspaces may share a name.
  const namingOf = useEntityNaming<WorldSummary>(
    'world',
    ({ workspaceId }) => allWorlds.filter((world) => world.workspaceId === workspaceId),
    (world, name) => rename.mutateAsync({ world, name }),
  )
  const byId = useMemo(() => new Map(worlds.map((world) => [worldSelectionId(world), world])), [worlds])
  // When all sections share the page, the placeholders fill the places that worlds can take: with
  // 4 columns that is min(6, 3) = 3, and 'create' takes the fourth. The number is a dependency of
  // the ids below, so they follow a change of the window's width.
  const placeholders = section === 'all' ? countHomeWorlds(columns) : 3
  const ids = useMemo(
    () => ['create', ...(isLoading ? Array.from({ length: placeholders }, (_, index) => `loading:${index}`) : byId.keys())],
    [byId, isLoading, placeholders],
  )
  const isList = settings.viewMode === 'list'
  // In the list view, a lone 'create' row gives way to the empty state, which offers the same
  // creation. The cards view keeps its create card.
  const isEmpty = isList && ids.length === 1

  async function create() {
    try {
      // The names are read from the store at the moment of the click, because allWorlds is only as
      // recent as the last render.
      const names = (await listStoredWorlds()).map((world) => world.name)
      const name = createUniqueNumberedName(t('worlds.defaultName'), names)
      // The id comes from the result, so the world can be opened only after the mutation is done.
      // If it fails, neither the analytics event nor the opening happens.
      const { id } = await createWorld.mutateAsync({ name, lore: {}, style: {} })
      captureAnalyticsEvent('world created', { source: 'blank' })
      onOpenWorld(id)
    } catch (error) {
      // What is handed over is a whole new run of create, so the names are read again and a free
      // one is picked anew. Without a folder context nothing is handed over.
      if (isWorkspaceWriteRequired(error)) folder?.goOnWithFolder(() => void create())
      // A duplicate name raises no message from here. Other errors are put into the user's
      // language first.
      if (!isDuplicateNameError(error)) appToast.errorFrom(error, localizeUserError(error, t, 'common.errors.requestFailed'))
    }
  }

  // create catches the errors of its steps itself, which is why its promise can be dropped here.
  const creation = { label: t('worlds.actions.newWorld'), loading: createWorld.isPending, onClick: () => void create() }

  function renderItem(id: string) {
    if (id === 'create') return isList ? <HomeCreateRow {...creation} /> : <HomeCreateCard {...creation} />
    const world = byId.get(id)
    // Placeholder ids such as 'loading:0' have no entry in byId and end up here.
    if (!world) return isList ? <HomeSkeletonRow /> : <HomeSkeletonCard />
    return (
      <WorldItem
        world={world}
        settings={settings}
        naming={namingOf(world)}
        actions={(requestRename) => actions.menu(world, requestRename)}
        onOpen={onOpenWorld}
      />
    )
  }

  return (
    <HomeSection
      id="home-worlds"
      backAction={section === 'worlds' ? { label: t('common.actions.back'), onClick: () => onBack() } : undefined}
      icon={Globe}
      title={t('worlds.library.title')}
      description={t('worlds.library.subtitle')}
      count={allWorlds.length}
      fixedHeader={section === 'worlds'}
      viewMode={settings.viewMode}
      showsColumns={!isEmpty}
      actions={
        <ListImportActions
          importAction={{ label: t('worlds.actions.importWorld'), loading: actions.importing, onClick: actions.openImport }}
        >
          <ImportWorldFromLinkAction onImported={onOpenWorld} />
          {section === 'worlds' ? (
            display
          ) : (
            <Button type="button" variant="ghostSecondary" iconRight={<ArrowRight size={16} />} onClick={() => onViewAllWorlds()}>
              {t('common.actions.viewAll')}
            </Button>
          )}
        </ListImportActions>
      }
    >
      {isEmpty ? (
        <HomeEmptyState {...creation} icon={Globe} title={t('worlds.empty.title')} description={t('worlds.empty.description')} />
      ) : (
        <HomeList {...props} ids={ids} render={renderItem} />
      )}
    </HomeSection>
  )
}
