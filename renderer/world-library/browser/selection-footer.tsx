/*
 * Connects the selection and the batch deletion to the shared footer, and shows how the selection
 * would fill the limits of the target node. The counts come ready from the selection; the context
 * supplies the model's name and the limits. Without a context the budget is left out.
 */
import { AssetBatchSelectionFooter } from '../../asset-controls'
import { useI18n } from '../../foundation/texts/i18n'
import { ModelSelector } from '../../generation-controls'
import { REFERENCE_COUNT_KINDS, type ReferenceSelectionContext } from './reference-counts'
import type { AssetSelection } from './use-asset-selection'
import type { BatchDeletion } from './use-batch-deletion'

interface WorldAssetSelectionFooterProps {
  selection: AssetSelection
  deletion: BatchDeletion
  context: ReferenceSelectionContext | null
  onReference: (() => void) | undefined
}

export function WorldAssetSelectionFooter({ selection, deletion, context, onReference }: WorldAssetSelectionFooterProps) {
  // Drafts cannot be used as references, so one draft in the selection takes the handler away
  // altogether. With assets alone it stays, and is disabled while a limit is exceeded.
  return (
    <AssetBatchSelectionFooter
      assets={[...selection.assets, ...selection.drafts]}
      details={context && <ReferenceBudget context={context} selection={selection} />}
      allSelected={selection.ids.size === selection.orderedKeys.length}
      onSelectAll={selection.selectAll}
      onClear={selection.clear}
      onDelete={deletion.openConfirmation}
      deleteLoading={deletion.busy}
      deleteDisabled={selection.deletionBlocked}
      onReference={selection.drafts.length === 0 ? onReference : undefined}
      referenceDisabled={selection.exceedsLimit}
    />
  )
}

function ReferenceBudget({
  context: { modelLabel, limits },
  selection,
}: {
  context: ReferenceSelectionContext
  selection: AssetSelection
}) {
  const { t } = useI18n()
  const label = t('canvas.modelSelector.label')
  // Total and pictures are always listed, the others unless their limit is 0. With limits of null
  // for the total, 9 pictures, 0 videos and 3 recordings, the video count is dropped and the total
  // ends in '∞'.
  const kinds = REFERENCE_COUNT_KINDS.filter((kind) => kind === 'total' || kind === 'image' || limits[kind] !== 0)
  return (
    <div className="flex flex-wrap items-center gap-3 text-xs text-fg-secondary tabular-nums">
      <ModelSelector
        mode="readOnly"
        value={modelLabel}
        options={[{ value: modelLabel, label: modelLabel }]}
        ariaLabel={label}
        tooltip={`${label} · ${modelLabel}`}
      />
      {kinds.map((kind) => (
        <span key={kind}>{`${t(`worlds.selection.${kind}`)} ${selection.projectedCounts[kind]} / ${limits[kind] ?? '∞'}`}</span>
      ))}
      {selection.exceedsLimit && (
        <span role="alert" className="text-fg-danger">
          {t('worlds.selection.overLimit')}
        </span>
      )}
    </div>
  )
}
