/*
 * Draws one found asset as a list row with its icon, name, kind, a short text and a button. The
 * row holds no state: the step decides the button's label and whether it is locked, and a click
 * only calls back to the parent. A failed asset also shows its stored error below.
 */
import { Check } from 'lucide-react'
import { ENTITY_TYPES, type ExtractedAsset, type resolveExtractedAssetStep } from '#interface-rules/materialization/extracted-assets'
import { ASSET_KIND_ICONS } from '../../asset-controls'
import { Badge, Button } from '../../foundation/controls'
import { CutText } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { CardNotice } from '../../library/collections/card-notice'

interface NovelAssetCandidateRowProps {
  candidate: ExtractedAsset
  /**
   * Doubles as the last part of the button's text key, so a new step needs a text of the same
   * name.
   */
  step: ReturnType<typeof resolveExtractedAssetStep>
  preparing: boolean
  /**
   * Locks the button on top of the steps queued and prepared, which lock it by themselves.
   */
  disabled: boolean
  onPrepare: () => void
}

/**
 * The short text is the first that isn't empty: summary, visual description, then evidence from
 * the story.
 */
export function NovelAssetCandidateRow({ candidate, step, preparing, disabled, onPrepare }: NovelAssetCandidateRowProps) {
  const { t } = useI18n()
  const Icon = ASSET_KIND_ICONS[ENTITY_TYPES[candidate.kind]]
  return (
    <li aria-label={candidate.name} className="grid grid-cols-1 gap-2 border-b border-border py-2.5 last:border-0">
      <div className="flex items-center gap-3">
        <span className="grid size-9 flex-none place-items-center rounded-md bg-card3 text-fg-secondary">
          <Icon size={18} />
        </span>
        <div className="min-w-0 flex-1">
          <p className="flex items-center gap-2 font-semibold">
            <span className="truncate">{candidate.name}</span>
            <Badge className="flex-none">{t(`canvas.nodeCards.imageTargets.${candidate.kind}`)}</Badge>
          </p>
          <p className="text-xs text-fg-muted">
            <CutText>{candidate.summary || candidate.visualDescription || candidate.evidence}</CutText>
          </p>
        </div>
        <Button
          type="button"
          variant="secondary"
          size="sm"
          className="flex-none"
          iconLeft={step === 'prepared' && <Check />}
          loading={preparing}
          disabled={disabled || step === 'queued' || step === 'prepared'}
          onClick={onPrepare}
        >
          {t(`canvas.nodeCards.novelAssets.${step}`)}
        </Button>
      </div>
      {step === 'retry' && candidate.preparationError && (
        <CardNotice tone="danger" summary={t('common.cardNotices.operationFailed')} detail={candidate.preparationError} />
      )}
    </li>
  )
}
