/*
 * Lays out the workspace of one loaded world: header, search, the browser of assets and drafts,
 * and the editor beside or over it. The content is filtered by the search, and the sections and
 * the selection are both built from that filtered result. Steps that leave the open asset or draft
 * pass through one function, which closes the draft and hands the step to the editor's navigation.
 * The editor itself is rendered by the owner, and this view only decides where it appears.
 */
import { Clapperboard } from 'lucide-react'
import { type ReactNode, type Ref, useImperativeHandle, useMemo, useState } from 'react'
import { resolveWorldStyleProfile } from '#schema/production/styles/world-style-resolution'
import type { AssetCard } from '#interface-rules/world-assets/index'
import { currentStyleOf } from '#schema/worlds/style-snapshot'
import { AssetBatchDeleteDialog } from '../asset-controls'
import { Button } from '../foundation/controls'
import { useI18n } from '../foundation/texts/i18n'
import { appToast } from '../foundation/toasts'
import { type LibraryViewMode, readChoice, storeChoice } from '../library/collections/library-view-mode'
import { ResourceBrowserLayout, ResourceBrowserToolbar } from '../library/collections/resource-browser'
import type { LeaveGuard } from '../library/interface-parts'
import { AssetBrowser } from './browser/asset-browser'
import { listBrowserSections } from './browser/browser-entries'
import type { BrowserSettings } from './browser/browser-item'
import type { ReferenceSelectionContext } from './browser/reference-counts'
import { WorldAssetSelectionFooter } from './browser/selection-footer'
import type { AssetDeletion } from './browser/use-asset-deletion'
import { filterAssetGroups, useAssetSelection } from './browser/use-asset-selection'
import { useBatchDeletion } from './browser/use-batch-deletion'
import { DraftAssetCard, type DraftHandling } from './drafts/draft-asset-card'
import { isDraftAssetNameAvailable, selectShownDrafts } from './drafts/draft-assets'
import { DraftDrawer } from './drafts/draft-drawer'
import { useLibraryDraftAssets } from './drafts/use-library-draft-assets'
import type { EditorNavigation } from './editor/use-editor-session'
import { EntityImportAction } from './entity-import/entity-import-action'
import { type RenameDraft, useFolderActions } from './use-folder-actions'
import type { WorldContent } from './use-world-content'
import { type HeaderFrame, WorldAssetHeader } from './world-asset-header'

export interface WorkspaceHost extends HeaderFrame {
  /** A panel lies over a project's canvas: it lists that project's drafts too, and adds assets to the canvas. */
  surface: 'page' | 'panel'
  /**
   * Has an effect on the drafts only when the surface is a panel; on a page it is ignored.
   */
  projectId?: string | undefined
  /** For the host's own ways out. */
  leaveGuardRef?: Ref<LeaveGuard> | undefined
  referenceSelectionContext?: ReferenceSelectionContext | null | undefined
  /** The canvas node that made the draft gets the same name. */
  onRenameDraftSourceNode?: RenameDraft | undefined
  /**
   * Without it the button for a new project isn't shown.
   */
  onCreateProjectFromWorld?: (() => void) | undefined
}

interface WorkspaceViewProps {
  host: WorkspaceHost
  content: WorldContent
  navigation: EditorNavigation
  deletion: AssetDeletion
  /**
   * Undefined where there is no canvas to add to, which also takes the action away from the
   * browser and the footer.
   */
  addToCanvas: BrowserSettings['addToCanvas']
  /**
   * Asked for the inline form in both views and for the drawer in the cards view only, so it may
   * be called twice in one rendering.
   */
  renderEditor: (presentation: 'drawer' | 'inline') => ReactNode
}

/**
 * Under this key the chosen view is remembered; changing it would forget the users' choices.
 */
const VIEW_STORAGE_KEY = 'tovan-world-browser-view'

export function WorkspaceView({ host, content, navigation, deletion, addToCanvas, renderEditor }: WorkspaceViewProps) {
  const { t } = useI18n()
  const { bundle, groups } = content
  const { onClose, onCreateProjectFromWorld, referenceSelectionContext: context = null } = host
  const worldId = bundle.world.id
  // Read once, when the view is mounted. Anything stored other than 'list', or nothing at all,
  // gives the cards.
  const [view, setView] = useState<LibraryViewMode>(() => (readChoice(VIEW_STORAGE_KEY) === 'list' ? 'list' : 'cards'))
  const [search, setSearch] = useState('')
  const [openDraftId, setOpenDraftId] = useState<string | null>(null)
  const { data: drafts, isLoading: draftsLoading } = useLibraryDraftAssets(worldId, host.surface === 'panel' ? host.projectId : null)
  // Looked up by id at each rendering, so the detail shows the draft's latest data and disappears
  // when the draft is no longer in the list. It searches the unfiltered drafts: typing a search
  // doesn't close the open one.
  const openDraft = drafts.find(({ id }) => id === openDraftId) ?? null

  // Groups and drafts are kept in one object that stays the same until an input changes, as the
  // sections below are memoized on it.
  const shown = useMemo(
    () => ({ groups: filterAssetGroups(groups, search), drafts: selectShownDrafts(drafts, search, t) }),
    [groups, drafts, search, t],
  )
  const sections = useMemo(() => listBrowserSections(shown.groups, shown.drafts, draftsLoading), [shown, draftsLoading])
  const profile = useMemo(() => resolveWorldStyleProfile(bundle.world.style).profile, [bundle.world.style])
  // Works on what the search has left, not on the whole world.
  const selection = useAssetSelection(shown, content.generationById, context)
  const batchDeletion = useBatchDeletion(selection, deletion)
  const folder = useFolderActions(worldId, host.onRenameDraftSourceNode)

  /** For everything that leaves what is open. */
  function navigate(step: () => void) {
    // Must come before the step. Going from draft a to draft b sets null first and then b; the
    // other way round, b would be closed again at once.
    setOpenDraftId(null)
    navigation.requestNavigation(step)
  }
  // Has no dependency list, so the host's ref gets the newest function after each rendering, not
  // one with an outdated navigation.
  useImperativeHandle(host.leaveGuardRef, () => navigate)

  // Called through navigate by the toolbar, because the editor and the open draft are shown in a
  // different place in each view.
  function changeView(chosen: LibraryViewMode) {
    setView(chosen)
    storeChoice(VIEW_STORAGE_KEY, chosen)
  }

  // Shared by the browser and the selection footer, so that the selection is emptied whichever of
  // them handed the assets over.
  function reference(assets: readonly AssetCard[]) {
    addToCanvas?.(assets)
    selection.clear()
  }

  const draftHandling: DraftHandling = {
    worldId,
    // Checked against the complete groups and drafts: a name that the search hides at the moment
    // still counts as taken.
    validateTitle: (draft, name) => isDraftAssetNameAvailable(groups, drafts, draft, name),
    onInvalidTitle: () => appToast.warning(t('common.validation.duplicateName')),
    onRenameDraft: folder.renameDraft,
  }
  // For the open entry, the editor's session comes before the draft. The canvas action is passed
  // on as undefined when there is none, so that the browser can tell it is missing.
  const settings: BrowserSettings = {
    view,
    content,
    currentStyle: profile && currentStyleOf(profile),
    openId: navigation.session?.id ?? openDraftId,
    selection,
    deletion: batchDeletion,
    folder,
    drafts: draftHandling,
    // The target is opened inside the step, so whatever was open before is dealt with first.
    openEditor: (target) => navigate(() => navigation.openEditor(target)),
    openDraft: ({ id }) => navigate(() => setOpenDraftId(id)),
    addToCanvas: addToCanvas && reference,
  }

  return (
    <section className="relative flex min-h-0 flex-1 flex-col gap-3">
      <WorldAssetHeader bundle={bundle} showDialogClose={host.showDialogClose} onClose={onClose && (() => navigate(onClose))} />
      <ResourceBrowserToolbar
        view={view}
        onViewChange={(chosen) => navigate(() => changeView(chosen))}
        search={search}
        onSearchChange={setSearch}
        searchPlaceholder={t('worlds.views.searchPlaceholder')}
        searchActions={
          <>
            {onCreateProjectFromWorld && (
              <Button type="button" variant="secondary" iconLeft={<Clapperboard />} onClick={() => navigate(onCreateProjectFromWorld)}>
                {t('worlds.actions.newProjectFromWorld')}
              </Button>
            )}
            <EntityImportAction bundle={bundle} />
          </>
        }
      />
      <ResourceBrowserLayout
        view={view}
        browser={
          <AssetBrowser sections={sections} settings={settings} search={search} onUploadDraft={() => navigate(folder.uploadWorldDraft)} />
        }
        inspector={
          <>
            {renderEditor('inline')}
            {openDraft && <DraftAssetCard {...draftHandling} draft={openDraft} presentation="detail" />}
            {!openDraft && !navigation.session && (
              <p className="grid h-full place-items-center text-fg-muted">{t('worlds.browser.selectAsset')}</p>
            )}
          </>
        }
      />
      {selection.active && (
        <WorldAssetSelectionFooter
          selection={selection}
          deletion={batchDeletion}
          context={context}
          onReference={addToCanvas && (() => reference(selection.assets))}
        />
      )}
      <AssetBatchDeleteDialog {...batchDeletion.dialog} />
      {view === 'cards' && renderEditor('drawer')}
      {view === 'cards' && <DraftDrawer {...draftHandling} draft={openDraft} onClose={() => setOpenDraftId(null)} />}
    </section>
  )
}
