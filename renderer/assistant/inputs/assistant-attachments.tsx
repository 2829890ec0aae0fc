/*
 * Lists the attachments of a draft with a summary, an optional range and a remove button, and
 * opens one of them in a dialog. The component keeps no copy of the list: each change is handed to
 * onChange as a new array, and the parent passes it back in. Only the attachment being previewed
 * is local state.
 */
import { FileText, Film, Image, Music, X } from 'lucide-react'
import { useState } from 'react'
import { createTovanAssetUrl } from '#schema/blob-hash'
import { Button, LiveNumberInput } from '../../foundation/controls'
import { Dialog, DialogContent, DialogHeader, DialogTitle } from '../../foundation/overlays'
import { CutText } from '../../foundation/page-chrome/cut-text'
import { useI18n } from '../../foundation/texts/i18n'
import { PANEL_MARKS } from '../dock/dock-state'
import type { DraftAttachment } from './input-draft'

interface AssistantAttachmentsProps {
  attachments: readonly DraftAttachment[]
  disabled?: boolean
  /** Without it the list is only shown. */
  onChange?: (attachments: DraftAttachment[]) => void
}

/**
 * Stands in for the thumbnail when an attachment has no preview image.
 */
const KIND_ICONS = { image: Image, video: Film, audio: Music, document: FileText }
/**
 * Sets the order in which warnings are shown, whatever order the attachment lists them in; a code
 * that isn't here is not displayed. Each one is also the end of a translation key.
 */
const WARNINGS = ['pdf_pages', 'document_text', 'video_frames', 'audio_native'] as const

/**
 * A range edit swaps the attachment with the same id and keeps its place, and removal filters by
 * id, so ids must be unique in the list. Without onChange the remove buttons are absent and ranges
 * are plain text.
 */
export function AssistantAttachments({ attachments, disabled = false, onChange }: AssistantAttachmentsProps) {
  const { t } = useI18n()
  const [previewed, setPreviewed] = useState<DraftAttachment>()
  // Comes after the hooks, which have to run on each render even when the list is empty.
  if (attachments.length === 0) return null
  return (
    <section aria-label={t('assistantRuntime.inputs.attachments')} className="min-w-0">
      <ul className="grid max-h-40 grid-cols-1 gap-1 overflow-y-auto">
        {attachments.map((attachment) => (
          <li key={attachment.id} className="flex items-center gap-2.5 rounded-md bg-card3 p-1.5 pr-2">
            <Summary attachment={attachment} onPreview={() => setPreviewed(attachment)} />
            {attachment.range && (
              <Range
                attachment={attachment}
                disabled={disabled}
                onChange={onChange && ((changed) => onChange(attachments.map((other) => (other.id === changed.id ? changed : other))))}
              />
            )}
            {onChange && (
              <Button
                type="button"
                variant="ghostSecondary"
                size="iconSm"
                aria-label={`${t('assistantRuntime.inputs.remove')} ${attachment.name}`}
                disabled={disabled}
                iconLeft={<X size={15} />}
                onClick={() => onChange(attachments.filter(({ id }) => id !== attachment.id))}
              />
            )}
          </li>
        ))}
      </ul>
      {previewed && <Preview attachment={previewed} onClose={() => setPreviewed(undefined)} />}
    </section>
  )
}

/**
 * There are two ways into the preview: the thumbnail, if there is an image, and the name of a
 * video or audio file, which can be played without one. Any other kind without an image shows an
 * icon and can't be opened. Sizes are rounded up, so 1500 bytes read as 2 KB and a tiny file never
 * as 0 KB.
 */
function Summary({ attachment, onPreview }: { attachment: DraftAttachment; onPreview: () => void }) {
  const { t } = useI18n()
  const { name, kind, previewUrl, sizeBytes, warnings } = attachment
  const Icon = KIND_ICONS[kind]
  return (
    <>
      {previewUrl ? (
        <Button type="button" variant="none" aria-label={name} className="flex-none rounded-sm" onClick={onPreview}>
          <img src={previewUrl} alt="" draggable={false} className="size-10 rounded-sm object-cover" />
        </Button>
      ) : (
        <span className="grid size-10 flex-none place-items-center rounded-sm bg-fill-hover text-fg-secondary">
          <Icon size={18} />
        </span>
      )}
      <div className="min-w-0 flex-1 text-2xs text-fg-muted">
        {kind === 'video' || kind === 'audio' ? (
          <Button
            type="button"
            variant="none"
            className="block max-w-full text-xs text-accent underline underline-offset-2"
            onClick={onPreview}
          >
            <CutText>{name}</CutText>
          </Button>
        ) : (
          <CutText className="text-xs text-fg">{name}</CutText>
        )}
        <p className="tabular-nums">{`${t(`assistantRuntime.inputs.${kind}`)} · ${Math.ceil(sizeBytes / 1024)} KB`}</p>
        {WARNINGS.filter((code) => warnings.includes(code)).map((code) => (
          <p key={code}>{t(`assistantRuntime.inputs.${code}`)}</p>
        ))}
      </div>
    </>
  )
}

interface RangeProps {
  attachment: DraftAttachment
  disabled: boolean
  /**
   * Undefined when the list is only shown; the property is required so that the list has to pass
   * it on explicitly.
   */
  onChange: ((attachment: DraftAttachment) => void) | undefined
}

/**
 * Edits the start and end of the part to be used, in pages if the attachment has a page count and
 * in seconds otherwise. Either edge may be missing.
 */
function Range({ attachment, disabled, onChange }: RangeProps) {
  const { t } = useI18n()
  const { name, pageCount, durationSeconds, range = {} } = attachment
  // A document of 12 pages allows 1 to 12 in whole steps; a clip of 7.5 seconds allows 0 to 7.5 in
  // tenths.
  const bounds = pageCount ? { min: 1, max: pageCount, step: 1 } : { min: 0, max: durationSeconds, step: 0.1 }
  return (
    <div className="flex flex-none items-center gap-1.5 text-2xs text-fg-muted tabular-nums">
      <span className="text-fg-secondary">{t(`assistantRuntime.inputs.${pageCount ? 'pages' : 'seconds'}`)}</span>
      {(['start', 'end'] as const).map((edge) => {
        const label = t(`assistantRuntime.inputs.${edge}`)
        // Splits off the edge being edited, so that clearing it removes its key: with start 3 and
        // end 8, emptying the end leaves only the start. A new number is merged into the full
        // range instead, and a page such as 2.6 is rounded to 3.
        const { [edge]: value, ...otherEdge } = range
        // An edge that isn't set leaves just its label.
        if (!onChange) return <span key={edge}>{`${label} ${value ?? ''}`}</span>
        return (
          <label key={edge} className="flex items-center gap-1.5">
            {label}
            <LiveNumberInput
              size="sm"
              {...bounds}
              aria-label={`${name} ${label}`}
              containerClassName="w-16"
              disabled={disabled}
              value={value}
              onNumber={(place) =>
                onChange({
                  ...attachment,
                  range: place === undefined ? otherEdge : { ...range, [edge]: pageCount ? Math.round(place) : place },
                })
              }
              // It would send the request.
              onKeyDown={(event) => event.key === 'Enter' && event.preventDefault()}
            />
          </label>
        )
      })}
    </div>
  )
}

/**
 * Is mounted only while something is previewed, so the dialog is always open and its one possible
 * change is to close. Video and audio play from the asset address made from the blob hash; the
 * rest show the preview image.
 */
function Preview({ attachment: { name, kind, blobHash, previewUrl }, onClose }: { attachment: DraftAttachment; onClose: () => void }) {
  // Means something only for the two playable kinds; for the others the branch below never renders
  // it.
  const Player = kind === 'video' ? 'video' : 'audio'
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent {...PANEL_MARKS} aria-describedby={undefined} className="w-200 max-w-[calc(100vw-32px)]">
        <DialogHeader>
          <DialogTitle className="truncate">{name}</DialogTitle>
        </DialogHeader>
        {kind === 'video' || kind === 'audio' ? (
          <Player controls preload="metadata" src={createTovanAssetUrl(blobHash)} className="max-h-[70vh] w-full rounded-md" />
        ) : (
          <img src={previewUrl} alt={name} className="max-h-[70vh] w-full rounded-md bg-well object-contain" />
        )}
      </DialogContent>
    </Dialog>
  )
}
