import { X } from 'lucide-react'
import { createElement } from 'react'
import { type AssetMentionOption, buildTextMentionSegments } from '#schema/prompts/mentions/asset-mentions'
import { classNames } from '../../foundation/controls'
import { ImageWithFallback, MediaThumbnail } from '../../foundation/media'
import { WithTooltip } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { getMentionIcon } from './mention-categories'
import './mentions.css'

/** The option's picture, or the icon of its kind. */
export function AssetMentionThumbnail({ option }: { option: AssetMentionOption }) {
  const { kind, previewUrl, videoBlobHash } = option
  const icon = createElement(getMentionIcon(option))
  const look = {
    alt: '',
    sourceDetail: 'thumbnail',
    className: 'size-full',
    imageClassName: 'size-full object-cover',
    fallback: icon,
  } as const
  return (
    <span aria-hidden className="mention-picture">
      {kind === 'video' ? (
        <MediaThumbnail {...look} kind="video" poster={previewUrl} posterFrame="first" videoBlobHash={videoBlobHash} />
      ) : previewUrl ? (
        <MediaThumbnail {...look} kind="image" src={previewUrl} />
      ) : (
        icon
      )}
    </span>
  )
}

export function AssetMentionChip({ option, onRemove }: { option: AssetMentionOption; onRemove?: () => void }) {
  const { t } = useI18n()
  const { label, previewUrl, sourceLabel } = option
  const about = (previewUrl || sourceLabel) && (
    <span className="grid gap-1.5">
      {previewUrl && <ImageWithFallback src={previewUrl} alt={label} className="size-28 rounded-sm object-cover" />}
      {sourceLabel}
    </span>
  )
  return (
    <WithTooltip tooltip={about} side="bottom">
      <span className="mention-chip">
        <span aria-hidden className="mention-picture">
          {previewUrl ? (
            <ImageWithFallback src={previewUrl} alt="" sourceDetail="thumbnail" className="size-full object-cover" />
          ) : (
            createElement(getMentionIcon(option))
          )}
        </span>
        <span className="truncate">{label}</span>
        {onRemove && (
          <button
            type="button"
            tabIndex={-1}
            aria-label={t('canvas.scriptDialog.mentions.remove')}
            onMouseDown={(event) => event.preventDefault()}
            onClick={(event) => {
              event.stopPropagation()
              onRemove()
            }}
          >
            <X size={12} />
          </button>
        )}
      </span>
    </WithTooltip>
  )
}

export interface AssetMentionTextProps {
  value: string
  options: readonly AssetMentionOption[]
  placeholder?: string | undefined
  /** Explains an "@" that names nothing. */
  unresolvedTitle?: string
  className?: string
}

/** A stored prompt with its chips, to be read only. */
export function AssetMentionText({ value, options, placeholder, unresolvedTitle, className }: AssetMentionTextProps) {
  if (!value) return placeholder ? <span className={classNames('block text-fg-muted', className)}>{placeholder}</span> : null
  return (
    <span className={classNames('block whitespace-pre-wrap wrap-anywhere', className)}>
      {buildTextMentionSegments(value, options).map((segment, index) => {
        if (segment.type === 'text') return segment.text
        if (segment.type === 'mention') return <AssetMentionChip key={index} option={segment.option} />
        return (
          <span key={index} title={unresolvedTitle} className="mention-unresolved">
            {segment.text}
          </span>
        )
      })}
    </span>
  )
}
