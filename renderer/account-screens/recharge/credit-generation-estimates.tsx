/*
 * Lists, for one package and one kind of media, how much its credits buy with each model. The
 * section draws the placeholder, the retry button and the rows; each row works out its own
 * quantity from the credits and the chosen variant. The choice of resolution isn't kept here: a
 * click reports it upwards, and it comes back through selectedResolutions, so all rows fed from
 * the same selection stay in step.
 */
import { Button, classNames, Skeleton } from '../../foundation/controls'
import { WithTooltip } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { ModelIcon } from '../../generation-controls'
import { formatCredits } from '../service-texts'
import {
  type PackageGenerationModel,
  type PackageMedia,
  packageGenerationQuantity,
  type SelectedResolutions,
  selectedModelVariant,
} from './package-models'
import { ROW_HEIGHT } from './use-table-layout'

const KEYS = 'account.credits.recharge.catalog.estimates'

/**
 * What the section hands on to its rows untouched, by spreading the rest of its props.
 */
interface RowProps {
  credits: number
  media: PackageMedia
  selectedResolutions: SelectedResolutions
  /**
   * The resolution may be null, because a variant can be without a named one.
   */
  onSelectResolution: (selectionKey: string, resolution: string | null) => void
}

interface CreditGenerationEstimatesProps extends RowProps {
  models: PackageGenerationModel[]
  /**
   * An upper limit: with fewer models than this, all of them are shown.
   */
  shownCount: number
  loading: boolean
  onRetry: () => void
}

/** What a package's credits buy with each model of one kind. */
export function CreditGenerationEstimates({ models, shownCount, loading, onRetry, ...row }: CreditGenerationEstimatesProps) {
  const { t } = useI18n()
  const title = t(`${KEYS}.${row.media}`)
  // The three parts are tested separately. Retry needs an empty list that is no longer loading, so
  // it doesn't flash up during the first load, while rows that are already there stay visible
  // below the placeholder.
  return (
    <section aria-label={title}>
      <h4 className="mb-1 text-xs font-semibold text-fg-muted">{title}</h4>
      {loading && (
        <div role="status" aria-label={t(`${KEYS}.loading`)}>
          <Skeleton className="h-18" />
        </div>
      )}
      {!loading && models.length === 0 && (
        <Button variant="secondary" size="sm" onClick={onRetry}>
          {t('common.actions.retry')}
        </Button>
      )}
      {models.slice(0, shownCount).map((model) => (
        <EstimateRow key={model.id} model={model} {...row} />
      ))}
    </section>
  )
}

function EstimateRow({ model, credits, media, selectedResolutions, onSelectResolution }: RowProps & { model: PackageGenerationModel }) {
  const { t, locale } = useI18n()
  // variant is what the row shows now and next is what a click on the button switches to.
  // selectionKey names the entry in selectedResolutions that the click replaces.
  const { selectionKey, variant, next } = selectedModelVariant(model, media, selectedResolutions)
  // Null means that no quantity can be given, which is different from 0: null shows a reason in
  // muted text, 0 is printed as a number.
  const quantity = packageGenerationQuantity(credits, variant)
  const switchText = interpolateMessage(t(`${KEYS}.switchResolution`), { resolution: next.resolution ?? '' })
  // Read only when quantity is null. Source pricing is named first, whatever the variant. Without
  // it, a variant with a null resolution gives defaultResolution, and one with "1080p" gives
  // unavailable.
  const lack = model.sourcePricing ? 'sourceQuote' : variant.resolution === null ? 'defaultResolution' : 'unavailable'
  // Only quantities in tasks carry the extra tooltip. They also become focusable, so that the
  // keyboard can reach it.
  const isInTasks = quantity !== null && variant.unit === 'tasks'
  // The height is the constant exported by use-table-layout, not the natural one. The name is
  // therefore cut after two lines, with its full text in the title.
  return (
    <div data-model-id={model.id} className="flex items-center gap-2 text-xs" style={{ height: ROW_HEIGHT }}>
      <ModelIcon modelId={model.id} modelName={model.name} size={14} className="flex-none text-fg-secondary" />
      <span title={model.name} className="line-clamp-2 flex-1 leading-tight wrap-anywhere">
        {model.name}
      </span>
      {model.variants.length > 1 ? (
        <WithTooltip tooltip={switchText}>
          <Button
            variant="secondary"
            size="sm"
            className="h-6 px-1.5 text-2xs"
            aria-label={[model.name, t(`${KEYS}.resolution`), variant.resolution, switchText].join(' · ')}
            onClick={() => onSelectResolution(selectionKey, next.resolution)}
          >
            {variant.resolution}
          </Button>
        </WithTooltip>
      ) : (
        <span className="px-1.5 text-2xs text-fg-muted">{variant.resolution}</span>
      )}
      <WithTooltip tooltip={isInTasks && t(`${KEYS}.upToFour`)}>
        <span
          tabIndex={isInTasks ? 0 : undefined}
          className={classNames('min-w-22 text-right tabular-nums', quantity === null && 'text-fg-muted')}
        >
          {quantity === null
            ? t(`${KEYS}.${lack}`)
            : interpolateMessage(t(`${KEYS}.${variant.unit}`), { quantity: formatCredits(quantity, locale) })}
        </span>
      </WithTooltip>
    </div>
  )
}
