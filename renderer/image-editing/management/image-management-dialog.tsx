/*
 * Lets the user pick what a node's image is for and save it as a draft or into the world. The
 * node's data gives the current target, and a local choice overrides it until the dialog is gone.
 * From that selection, the loaded world and the drafts, each render derives which buttons show,
 * what they do and why a save is disabled. The saving itself, and the update of the node
 * afterwards, is left to useImageSaves. Saving over to a different target than the one already
 * saved asks for confirmation first.
 */
import { Check } from 'lucide-react'
import { useState } from 'react'
import type { CanvasNode } from '#schema/canvas/node-data'
import { toText } from '#schema/record-reading'
import {
  getDefaultTargetEntityId,
  getImageDraftWorldId,
  getTargetEntityOptions,
  type ImageTargetSelection,
  isGeneratedWorldImageTargetKind,
  isSameImageTarget,
  manageableTargetKinds,
  needsTargetEntity,
  readImageTarget,
} from '#interface-rules/image-editing/image-management'
import { Button } from '../../foundation/controls'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../foundation/overlays'
import { Confirmation } from '../../foundation/overlays/confirmation'
import { useI18n } from '../../foundation/texts/i18n'
import { useDraftAssetsQuery, useWorldQuery } from '../../library/worlds/world-queries'
import { useCanvasEditor, useEditorState } from '../../workbench/editor/editor-context'
import { worldDraftActions } from '../../workbench/node-actions/world-draft-actions'
import { ChoiceField } from '../dialogs/edit-fields'
import { useImageSaves } from './use-image-saves'

/** Keeps a node's image as a draft, or gives it to a character, scene or prop. */
export function ImageManagementDialog({ node, onClose }: { node: CanvasNode<'image-generation'>; onClose: () => void }) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const project = useEditorState((state) => state.project)
  const { data } = node
  const { imageBlobHash, savedWorldAsset, draftAssetId } = data
  // The project's active world goes before the one noted on the node. An empty value counts as no
  // world, hence || and not ??.
  const worldId = project.activeWorldId || toText(data.worldId) || undefined
  const world = useWorldQuery(worldId).data
  const drafts = useDraftAssetsQuery({ projectId: project.id, status: 'draft' }, Boolean(draftAssetId))
  const saves = useImageSaves(node, worldId)
  const current = readImageTarget(data)
  // Undefined until the user picks something, so until then the dialog follows the node's own
  // target, even when that changes.
  const [chosen, choose] = useState<ImageTargetSelection>()
  const [isConfirming, setConfirming] = useState(false)

  const { kind, entityId } = chosen ?? current
  const options = getTargetEntityOptions(kind, world)
  // The entity id is kept only if the options still list it. If the node names "c7" and the world
  // has no such entity, or hasn't loaded yet, entityId becomes undefined, and a kind that needs an
  // entity then can't be saved to the world.
  const selection = { kind, entityId: options.find(({ id }) => id === entityId)?.id }
  // A script binding fixes the purpose and the entity. The save buttons don't depend on it.
  const isLocked = data.scriptAssetBinding !== undefined
  // All of it has to match: target, draft id, picture and kind. Once the node holds a new picture,
  // the old draft no longer counts, and the button offers to save again instead of opening the
  // draft.
  const isDraft =
    isSameImageTarget(current, selection) &&
    drafts.data?.some((draft) => draft.id === draftAssetId && draft.blobHash === imageBlobHash && draft.targetKind === kind)
  // True only when the image was already saved for another target than the selected one. The world
  // button then opens the confirmation instead of saving at once.
  const remaps = savedWorldAsset !== undefined && !isSameImageTarget(savedWorldAsset, selection)
  // The same target with a new picture is neither a remap nor in the world yet, so it can be saved
  // again without a confirmation.
  const isInWorld = savedWorldAsset !== undefined && !remaps && savedWorldAsset.blobHash === imageBlobHash
  const offersWorld = isGeneratedWorldImageTargetKind(kind) && !isInWorld
  // The first lack found wins: with neither a picture nor a world it is 'notGenerated'. The value
  // is also the last part of the text key for the hint, and it is false when nothing is missing.
  const lack = !imageBlobHash ? 'notGenerated' : !world ? 'noWorld' : needsTargetEntity(kind) && !selection.entityId && 'noTarget'

  // Opens the world noted when the draft was saved, and works one out from the node's current kind
  // only if none was noted.
  function openDrafts() {
    onClose()
    worldDraftActions(editor).openDraftAssets(data.draftAssetWorldId ?? getImageDraftWorldId(current.kind, worldId))
  }

  // Serves both the button and the confirmation. The confirmation closes before the save starts,
  // so progress shows on the world button and the confirmation itself is never busy.
  function saveToWorld() {
    setConfirming(false)
    saves.saveImageToWorld(selection)
  }

  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{t('canvas.imageManagement.title')}</DialogTitle>
          <DialogDescription>{t('canvas.imageManagement.description')}</DialogDescription>
        </DialogHeader>
        <div className="grid grid-cols-2 gap-4">
          <ChoiceField
            label={t('canvas.imageManagement.purpose')}
            hint={isLocked && t('canvas.imageManagement.purposeLocked')}
            value={manageableTargetKinds.find((known) => known === kind)}
            choices={manageableTargetKinds}
            nameOf={(choice) => t(`canvas.nodeCards.imageTargets.${choice}`)}
            disabled={isLocked}
            onChange={(next) => choose({ kind: next, entityId: getDefaultTargetEntityId(next, world) })}
          />
          {needsTargetEntity(kind) && (
            <ChoiceField
              label={t('canvas.imageManagement.worldTarget')}
              placeholder={t(options.length > 0 ? 'canvas.imageManagement.selectTarget' : 'canvas.imageManagement.noTargets')}
              value={selection.entityId}
              choices={options.map(({ id }) => id)}
              nameOf={(choice) => options.find(({ id }) => id === choice)?.name ?? choice}
              disabled={isLocked || options.length === 0}
              onChange={(next) => choose({ kind, entityId: next })}
            />
          )}
        </div>
        {offersWorld && lack && <p className="text-xs text-fg-muted">{t(`canvas.imageManagement.saveDisabled.${lack}`)}</p>}
        <DialogFooter className="items-center">
          {isInWorld && (
            <p role="status" className="mr-auto flex items-center gap-1 text-xs text-fg-brand">
              <Check size={14} />
              {t('canvas.imageManagement.savedToWorld')}
            </p>
          )}
          {imageBlobHash && (
            <Button
              type="button"
              variant="secondary"
              loading={saves.savingDraft}
              disabled={drafts.isLoading}
              onClick={isDraft ? openDrafts : () => saves.saveImageToDraft(selection)}
            >
              {t(isDraft ? 'canvas.imageManagement.viewDraft' : 'canvas.imageManagement.saveDraft')}
            </Button>
          )}
          {offersWorld && (
            <Button
              type="button"
              loading={saves.savingWorld}
              disabled={Boolean(lack)}
              onClick={remaps ? () => setConfirming(true) : saveToWorld}
            >
              {t('canvas.imageManagement.saveWorld')}
            </Button>
          )}
        </DialogFooter>
        <Confirmation
          open={isConfirming}
          title={t('canvas.imageManagement.remap.title')}
          description={t('canvas.imageManagement.remap.description')}
          action={t('canvas.imageManagement.remap.confirm')}
          variant="default"
          busy={false}
          onConfirm={saveToWorld}
          onClose={() => setConfirming(false)}
        />
      </DialogContent>
    </Dialog>
  )
}
