import { useMutation, useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { DEFAULT_KIE_IMAGE_RESOLUTION } from '#schema/generation/resolutions'
import type { WorldBundle } from '#schema/records/world'
import { type AssetCard, buildAssetGroups, findAssetCardById, type WorldAssetForm } from '#interface-rules/world-assets/index'
import { Skeleton } from '../foundation/controls'
import { worldQueryKeys } from '../library/worlds/world-query-keys'
import { useScreenUndo } from '../workbench/keyboard/use-screen-undo'
import { worldScreenOf } from '../workbench/editing/use-world-edits'
import { useAssetDeletion } from './browser/use-asset-deletion'
import { type EditorTarget, useEditorSession } from './editor/use-editor-session'
import { type ImageSettings, WorldAssetEditor } from './editor/world-asset-editor'
import { useWorldContent } from './use-world-content'
import { WorldHeaderBar } from './world-asset-header'
import { type WorkspaceHost, WorkspaceView } from './workspace-view'

export interface WorldAssetWorkspaceProps extends WorkspaceHost {
  /** Null while it is being read. */
  bundle: WorldBundle | null
  /** Nothing but the editor, for a host that edits one asset. */
  editorOnly?: boolean
  initialEditingAsset?: EditorTarget | null
  /** What a new asset starts with. */
  initialForm?: WorldAssetForm | undefined
  /** Beside a canvas: takes the data of the nodes that are to show assets. */
  onCreateAssetNodes?: ((assets: AssetCard['dragData'][]) => void) | undefined
  /** Twice for a new asset: as soon as it exists, and when all of it is saved. */
  onAssetSaved?: ((asset: AssetCard) => void) | undefined
  /** The node on whose own screen the assets are edited, which has undo steps of its own. */
  undoScreen?: string
  /** The asset in the editor was deleted from there. */
  onAssetDeleted?: (() => void) | undefined
  /** For a host that holds the asset, too, and has to bring it back with it. */
  deleteAsset?: ((asset: AssetCard) => Promise<unknown>) | undefined
  onRemoveFromScript?: (() => void) | undefined
  /** The host's script has the asset already, perhaps without the World. */
  isInScript?: boolean
  onEditorOpenChange?: ((open: false) => void) | undefined
}

const COVERS = ':is([role="alertdialog"], [role="menu"], [role="listbox"])[data-state="open"]'

/** Where the characters, scenes, props and drafts of one world are browsed and edited. Fills a flex column. */
export function WorldAssetWorkspace({ bundle, ...props }: WorldAssetWorkspaceProps) {
  if (bundle) return <LoadedWorkspace key={bundle.world.id} {...props} bundle={bundle} />
  if (props.editorOnly) return null
  return (
    <>
      <WorldHeaderBar showDialogClose={props.showDialogClose} onClose={props.onClose} />
      <Skeleton className="h-52" />
    </>
  )
}

function LoadedWorkspace(props: WorldAssetWorkspaceProps & { bundle: WorldBundle }) {
  const { bundle, editorOnly, onCreateAssetNodes } = props
  const cache = useQueryClient()
  useScreenUndo(worldScreenOf(props.undoScreen), () => document.querySelector(COVERS) !== null)
  const content = useWorldContent(bundle)
  const start = { ...content, target: props.initialEditingAsset, name: props.initialForm?.name }
  const navigation = useEditorSession(start, () => props.onEditorOpenChange?.(false))
  const deletion = useAssetDeletion(bundle.world.id, props.undoScreen, navigation.closeEditorOf)
  const hostDeletion = useMutation({ mutationFn: async (asset: AssetCard) => props.deleteAsset?.(asset) })
  const [imageSettings, setImageSettings] = useState<ImageSettings>({ resolution: DEFAULT_KIE_IMAGE_RESOLUTION })

  /** The host closes the panel then, so it is a way out of the editor, and the assets may be saved on the way. */
  function handToCanvas(assets: readonly AssetCard[]) {
    navigation.requestNavigation(() => {
      const groups = buildAssetGroups(cache.getQueryData<WorldBundle | null>(worldQueryKeys.detail(bundle.world.id)) ?? bundle)
      onCreateAssetNodes?.(assets.map((asset) => (findAssetCardById(groups[asset.kind], asset.id) ?? asset).dragData))
    })
  }
  const addToCanvas = props.surface === 'panel' && !editorOnly && onCreateAssetNodes ? handToCanvas : undefined

  const renderEditor = (presentation: 'drawer' | 'inline') => (
    <WorldAssetEditor
      presentation={presentation}
      content={content}
      navigation={navigation}
      imageSettings={imageSettings}
      onImageSettingsChange={(patch) => setImageSettings((known) => ({ ...known, ...patch }))}
      initialForm={props.initialForm}
      deleting={deletion.isPending || hostDeletion.isPending}
      onDelete={(asset) => void (props.deleteAsset ? hostDeletion.mutate(asset) : deletion.deleteAsset(asset, props.onAssetDeleted))}
      onAddToCanvas={addToCanvas}
      onAssetSaved={props.onAssetSaved}
      undoScreen={props.undoScreen}
      onRemoveFromScript={props.onRemoveFromScript}
      isInScript={props.isInScript}
    />
  )
  if (editorOnly) return renderEditor('drawer')
  return (
    <WorkspaceView
      host={props}
      content={content}
      navigation={navigation}
      deletion={deletion}
      addToCanvas={addToCanvas}
      renderEditor={renderEditor}
    />
  )
}
