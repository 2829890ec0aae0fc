/*
 * Shows the asset's image with its progress or failure, the buttons to upload or refine, and the
 * other images of the same batch. Everything is read from the editor; the only thing worked out
 * here is which versions belong to the current run. A chosen candidate goes back to the host as a
 * whole version, and refining is entered and left through the editor's refinement object.
 */
import { Brush, Upload } from 'lucide-react'
import { imageGenerationBatchCandidates } from '#schema/generation/image-batch'
import type { WorldAssetImageVersion } from '#schema/records/world'
import { ImageBatchCandidates } from '../asset-controls'
import { Button, classNames } from '../foundation/controls'
import { localizeGenerationError } from '../foundation/errors'
import { useI18n } from '../foundation/texts/i18n'
import { AssetImageFrame } from './frame/asset-image-frame'
import { UndoLink } from './frame/asset-prompt-fields'
import { CancelRunButton } from './generation/cancel-run-button'
import type { AssetEditor } from './use-asset-editor'

/** The asset's image, and the ways to another one that start from it. */
export function EditorMedia({ editor }: { editor: AssetEditor }) {
  const { t } = useI18n()
  const { generationStatus: status, generationError, generationErrorCode, refinement, onActivateImageVersion } = editor
  // A message or a code alone is enough for a localized reason, and with neither the general text
  // stands in. It is worked out in every status but reaches the frame only when the status is
  // 'failed'.
  const failure =
    generationError || generationErrorCode
      ? localizeGenerationError(generationError, generationErrorCode, t)
      : t('canvas.nodeCards.imageStatus.failed')
  // A missing list counts as empty, so that the search below always has an array.
  const candidates = findBatchVersions(editor.imageVersions ?? [])
  // Holds for both entering and leaving refinement; upload goes by isBusy.
  const refineDisabled = editor.actionBusy || editor.isGenerating
  // While loading, each status but 'queued', also a missing one, reads as generating. Refinement
  // can start only from a stored image of an asset that exists already, so create mode has no
  // button for it, but the link to leave is there whenever a refinement is under way.
  return (
    <div className={classNames('mx-auto grid w-full gap-3', editor.presentation === 'inline' && 'max-w-xl')}>
      <AssetImageFrame
        imageUrl={editor.previewImageUrl}
        imageAlt={editor.asset?.name ?? editor.assetName}
        emptyLabel={t('canvas.scriptDialog.assetEditor.emptyImage')}
        loading={editor.isGenerating}
        loadingLabel={t(`canvas.nodeCards.generationProgress.status.${status === 'queued' ? 'queued' : 'generatingImage'}`)}
        loadingStartedAt={editor.generationStartedAt}
        loadingAction={<CancelRunButton editor={editor} textOnly />}
        errorLabel={status === 'failed' ? failure : undefined}
      />
      <div className="flex items-center justify-center gap-2">
        <Button
          type="button"
          variant="secondary"
          iconLeft={<Upload />}
          disabled={editor.isBusy}
          loading={editor.uploadLoading}
          onClick={() => editor.onUploadImage()}
        >
          {t('canvas.scriptDialog.assetEditor.upload')}
        </Button>
        {refinement.current ? (
          <UndoLink disabled={refineDisabled} onClick={refinement.leave}>
            {t('worlds.assetDialog.refine.leave')}
          </UndoLink>
        ) : (
          !editor.isCreateMode &&
          editor.previewImageBlobHash && (
            <Button type="button" variant="secondary" iconLeft={<Brush />} disabled={refineDisabled} onClick={refinement.enter}>
              {t('worlds.assetDialog.refine.start')}
            </Button>
          )
        )}
      </div>
      {onActivateImageVersion && (
        <ImageBatchCandidates
          candidates={candidates}
          currentBlobHash={editor.previewImageBlobHash}
          busy={editor.historyLoading === true || editor.isLocked || editor.isDirty}
          onSelect={(id) => {
            // The list reports only an id, so the version is looked up again; an id that is not
            // among these candidates does nothing.
            const version = candidates.find((candidate) => candidate.id === id)
            if (version) onActivateImageVersion(version)
          }}
        />
      )}
    </div>
  )
}

/** The versions that came from the same run as the current one, in the order of that run. */
function findBatchVersions(versions: readonly WorldAssetImageVersion[]): WorldAssetImageVersion[] {
  // Undefined when no version is marked as current, and then the batch is asked for without a
  // source.
  const source = versions.find(({ isCurrent }) => isCurrent)?.generationSource
  // The run sets the order, and images without a version drop out. With run images a, b, c and
  // versions c and a, the result is a, c. The task must match as well as the hash, since the same
  // image could also stand in a version from another run.
  return imageGenerationBatchCandidates(source).flatMap(
    ({ blobHash }) => versions.find((version) => version.blobHash === blobHash && version.generationSource.taskId === source?.taskId) ?? [],
  )
}
