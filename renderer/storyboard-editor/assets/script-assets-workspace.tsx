import { type ReactNode, useMemo, useState } from 'react'
import type { GeneratedScript, GeneratedScriptAsset } from '#schema/production/generated-script'
import { WORLD_ASSET_KINDS } from '#schema/records/world'
import { createEmptyScriptAsset } from '#interface-rules/script-assets/asset-edits'
import { AssetBatchDeleteDialog, AssetBatchSelectionFooter } from '../../asset-controls'
import { Confirmation } from '../../foundation/overlays/confirmation'
import { MarqueeSelectionSurface } from '../../foundation/selection'
import { useI18n } from '../../foundation/texts/i18n'
import { useHomeSelection } from '../../library/collections/use-home-selection'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { worldAccessSlot } from '../../workbench/features/workbench-slots'
import { ScriptAssetEditor } from './script-asset-editor'
import { ScriptAssetGroup } from './script-asset-group'
import { useScriptAssetCards } from './use-script-asset-cards'
import { useSelectionRemoval } from './use-selection-removal'

interface ScriptAssetsWorkspaceProps {
  windowId: string
  script: GeneratedScript
  /** The script is being written. */
  disabled: boolean
  /** The dialog's own, which gives way to that of a selection. */
  footer: ReactNode
}

/** A script's characters, scenes and props as cards. Fills a flex column. */
export function ScriptAssetsWorkspace({ windowId, script, disabled, footer }: ScriptAssetsWorkspaceProps) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const cards = useScriptAssetCards(script)
  const orderedIds = useMemo(() => cards.map(({ asset }) => asset.id), [cards])
  const selection = useHomeSelection(orderedIds)
  const removal = useSelectionRemoval(windowId, cards, selection, disabled)
  const [edited, setEdited] = useState<GeneratedScriptAsset>()

  /** An asset is edited in its world. */
  function edit(asset: GeneratedScriptAsset) {
    if (editor.get().project.activeWorldId) setEdited(asset)
    else void worldAccessSlot.of(editor)?.requestWorldSelect()
  }

  return (
    <>
      <div className="relative flex min-h-0 flex-1 flex-col">
        <MarqueeSelectionSurface
          {...{ orderedIds, disabled }}
          aria-label={t('canvas.scriptDialog.assets.label')}
          className="min-h-0 flex-1 overflow-y-auto px-6 pt-5 pb-[max(5rem,var(--batch-bar-room,0px))]"
          selectedIds={selection.ids}
          onSelectionChange={selection.update}
          onDeleteSelection={removal.askToDelete}
        >
          <div className="grid gap-4">
            {WORLD_ASSET_KINDS.map((kind) => (
              <ScriptAssetGroup
                key={kind}
                {...{ windowId, kind, cards, selection, disabled }}
                onOpen={edit}
                onAdd={() => edit(createEmptyScriptAsset(kind))}
              />
            ))}
          </div>
        </MarqueeSelectionSurface>
        {selection.active && (
          <AssetBatchSelectionFooter
            assets={removal.selected}
            allSelected={selection.ids.size === orderedIds.length}
            onSelectAll={() => selection.update(new Set(orderedIds))}
            onClear={selection.clear}
            onDelete={removal.askToDelete}
            deleteLoading={removal.isDeleting}
            deleteDisabled={removal.isBlocked}
            onRemoveFromScript={removal.askToRemove}
          />
        )}
      </div>
      {!selection.active && footer}
      {edited && <ScriptAssetEditor key={edited.id} windowId={windowId} asset={edited} onClose={() => setEdited(undefined)} />}
      <AssetBatchDeleteDialog {...removal.deleteDialog} />
      <Confirmation
        {...removal.removeDialog}
        title={t('worlds.selection.batchRemoveFromScript')}
        description={t('worlds.selection.batchRemoveDescription')}
        action={t('worlds.selection.batchRemoveFromScript')}
        variant="danger"
        busy={false}
      />
    </>
  )
}
