/*
 * Shows one project's drafts in a dialog and takes a new name to the two places that must agree on
 * it. The list comes in as a component, so the dialog supplies only its fixed props and the
 * callbacks. A rename runs in order: the typed name is trimmed, the draft is saved with it, then
 * the caller's function passes it to the source node.
 */
import type { ComponentType } from 'react'
import { trimEntityName } from '#schema/entity-names'
import type { DraftAsset } from '#schema/records/draft-asset'
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { useUpdateDraftAssetMutation } from '../worlds/world-asset-mutations'

/** Lists drafts and lets the user name them. */
export interface DraftListProps {
  worldId: string | null
  projectId: string
  showHeader: boolean
  /** The name is empty or taken. */
  onInvalidTitle: () => void
  /**
   * The promise settles only when both the draft and its source node have been dealt with, so the
   * list can wait for the whole rename.
   */
  onRenameDraft: (draft: DraftAsset, name: string) => Promise<void>
}

export interface ProjectDraftAssetsDialogProps {
  open: boolean
  projectId: string
  DraftList: ComponentType<DraftListProps>
  onOpenChange: (open: boolean) => void
  /** The canvas node that made the draft gets the same name. */
  onRenameSourceNode: (draft: DraftAsset, name: string) => Promise<void>
}

/** The drafts of a project that belong to no world. */
export function ProjectDraftAssetsDialog({ open, projectId, DraftList, onOpenChange, onRenameSourceNode }: ProjectDraftAssetsDialogProps) {
  const { t } = useI18n()
  const updateDraft = useUpdateDraftAssetMutation()
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="max-w-4xl">
        <DialogHeader>
          <DialogTitle>{t('worlds.drafts.projectTitle')}</DialogTitle>
          <DialogDescription>{t('worlds.drafts.projectSubtitle')}</DialogDescription>
        </DialogHeader>
        <div className="max-h-96 overflow-y-auto">
          <DraftList
            worldId={null}
            projectId={projectId}
            showHeader={false}
            onInvalidTitle={() => appToast.warning(t('common.validation.duplicateName'))}
            onRenameDraft={async (draft, typed) => {
              // Both writes use this one value, so draft and node can't differ by a stray space.
              const name = trimEntityName(typed)
              // Comes first: if it rejects, the node keeps its old name and the list's promise
              // rejects too.
              await updateDraft.mutateAsync({ draftAssetId: draft.id, patch: { label: name } })
              await onRenameSourceNode(draft, name)
            }}
          />
        </div>
      </DialogContent>
    </Dialog>
  )
}
