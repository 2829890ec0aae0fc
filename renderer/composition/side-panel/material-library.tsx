/*
 * Shows the materials of a film as cards or rows, with buttons that upload a video or a sound,
 * switch the layout and open the exports. The list, the layout and the state of the upload come in
 * as props, and each action goes back through a callback. A card waits a moment after a click: one
 * click selects the material, a second in time adds it to the film, as the plus button does at
 * once.
 */
import { AudioLines, Clapperboard, History, LayoutGrid, Plus, Upload } from 'lucide-react'
import { type MouseEvent, useEffect, useRef } from 'react'
import { createTovanAssetUrl } from '#schema/blob-hash'
import { getSourceDuration } from '#schema/canvas/composition/clip-ranges'
import type { CompositionClip, CompositionMediaKind } from '#schema/canvas/composition/composition-clip'
import { formatMediaTime } from '#schema/format-media-time'
import { Button, classNames } from '../../foundation/controls'
import { MediaThumbnail } from '../../foundation/media'
import { CutText } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { CardNotice } from '../../library/collections/card-notice'
import type { LibraryViewMode } from '../../library/collections/library-view-mode'
import { LibraryViewModeControl } from '../../library/collections/library-view-mode-control'
import { ToolButton } from '../../foundation/page-chrome/tool-button'
import { PanelHeader } from './panel-header'

/**
 * What a card needs besides its material. The library takes the same props and hands them on.
 */
interface MaterialActions {
  layout: LibraryViewMode
  /**
   * Gets the material, not a clip: the side panel looks for a clip that uses the same file.
   */
  onSelect: (material: CompositionClip) => void
  onAdd: (material: CompositionClip) => void
}

interface MaterialLibraryProps extends MaterialActions {
  materials: readonly CompositionClip[]
  /** What is being uploaded, or how the last upload ended. */
  upload: CompositionMediaKind | 'failed' | undefined
  onLayoutChange: (layout: LibraryViewMode) => void
  onShowExports: () => void
  onUpload: (kind: CompositionMediaKind) => void
}

const TEXTS = 'canvas.compositionDialog.materials'

/**
 * The rest, collected in actions, is the layout and the two callbacks of the cards.
 */
export function MaterialLibrary({ materials, upload, onLayoutChange, onShowExports, onUpload, ...actions }: MaterialLibraryProps) {
  const { t } = useI18n()
  // During an upload both buttons are disabled, but only the one of that kind shows it: with
  // 'audio', the video button gets loading false and disabled true. After 'failed' both can be
  // pressed again, while the notice stays below the list.
  const uploading = (kind: CompositionMediaKind) => ({
    loading: upload === kind,
    disabled: upload !== undefined && upload !== 'failed',
    onClick: () => onUpload(kind),
  })
  return (
    <>
      <PanelHeader title={t(`${TEXTS}.title`)} description={interpolateMessage(t(`${TEXTS}.count`), { count: materials.length })}>
        <LibraryViewModeControl value={actions.layout} onValueChange={onLayoutChange} />
        <ToolButton icon={History} label={t('canvas.compositionDialog.exportHistory.open')} onClick={onShowExports} />
      </PanelHeader>
      <div className="grid grid-cols-2 gap-2 px-4">
        <Button variant="secondary" iconLeft={<Upload size={16} />} {...uploading('video')}>
          {t(`${TEXTS}.uploadVideo`)}
        </Button>
        <Button variant="secondary" iconLeft={<AudioLines size={16} />} {...uploading('audio')}>
          {t(`${TEXTS}.uploadAudio`)}
        </Button>
      </div>
      <p className="px-4 py-3 text-xs text-fg-muted">{t(`${TEXTS}.orderHint`)}</p>
      {materials.length === 0 ? (
        <p className="grid flex-1 place-content-center justify-items-center gap-2 px-8 text-center text-fg-muted">
          <LayoutGrid size={24} />
          {t(`${TEXTS}.empty`)}
        </p>
      ) : (
        <ul
          className={classNames(
            'grid min-h-0 flex-1 content-start gap-2 overflow-y-auto px-4 pt-1 pb-4',
            actions.layout === 'cards' ? 'grid-cols-2' : 'grid-cols-1',
          )}
        >
          {materials.map((material) => (
            <MaterialCard key={material.blobHash} material={material} {...actions} />
          ))}
        </ul>
      )}
      {upload === 'failed' && (
        <div className="p-4">
          <CardNotice tone="danger" summary={t(`${TEXTS}.uploadFailed`)} />
        </div>
      )}
    </>
  )
}

/** Selecting puts the inspector in the library's place, where a second click would find no card. */
const DOUBLE_CLICK_MS = 250
/**
 * Shared by the kind on the left and the duration on the right, which add only their side.
 */
const BADGE = 'absolute bottom-1.5 rounded-sm bg-fill-overlay px-1 py-0.5 text-3xs font-semibold tabular-nums'

/**
 * A material that isn't marked as audio is shown as a video, with a thumbnail of its file.
 */
function MaterialCard({ material, layout, onSelect, onAdd }: MaterialActions & { material: CompositionClip }) {
  const { t } = useI18n()
  const { blobHash, mediaKind } = material
  // An empty label is replaced as well as a missing one, since the text also names the button for
  // screen readers.
  const label = material.label || t('canvas.compositionDialog.clip')
  // An unknown length is shown as zero.
  const duration = formatMediaTime(getSourceDuration(material) ?? 0)
  // The pending selection. It sits in a ref because it must last from one click to the next
  // without causing a render.
  const selecting = useRef<ReturnType<typeof setTimeout>>(undefined)
  // A card that is gone by then must not select anything.
  useEffect(() => () => clearTimeout(selecting.current), [])

  // The browser counts quick clicks in detail. A click at 0 ms has detail 1 and would select at
  // 250 ms; a second at 180 ms has detail 2, cancels that and adds the material instead. A press
  // of Enter or Space reports 0, and so selects after the same delay.
  function click({ detail }: MouseEvent) {
    // Comes before both cases: the second click takes back the selection that the first has
    // planned, and two timers never run side by side.
    clearTimeout(selecting.current)
    if (detail === 2) onAdd(material)
    else selecting.current = setTimeout(() => onSelect(material), DOUBLE_CLICK_MS)
  }
  return (
    <li
      className={classNames(
        // Of hundreds only those in sight are laid out. The padding keeps the ring of a focused control inside.
        '-m-1 grid p-1 [content-visibility:auto]',
        layout === 'cards'
          ? 'grid-cols-1 gap-0.5 [contain-intrinsic-size:auto_9rem]'
          : 'grid-cols-[116px_minmax(0,1fr)] items-center gap-3 [contain-intrinsic-size:auto_4.5rem]',
      )}
    >
      <Button
        variant="none"
        aria-label={`${label} ${duration}`}
        title={label}
        className="relative grid aspect-video place-items-center overflow-hidden rounded-lg bg-muted"
        onClick={click}
      >
        {mediaKind === 'audio' ? (
          <AudioLines size={28} className="text-fg-brand" />
        ) : (
          <MediaThumbnail
            kind="video"
            src={createTovanAssetUrl(blobHash)}
            videoBlobHash={blobHash}
            alt=""
            className="absolute inset-0 size-full object-contain"
          />
        )}
        <span className={classNames(BADGE, 'left-1.5')}>
          {mediaKind === 'audio' ? <AudioLines size={12} /> : <Clapperboard size={12} />}
        </span>
        <span className={classNames(BADGE, 'right-1.5')}>{duration}</span>
      </Button>
      <div className="flex items-center gap-1">
        <CutText className="flex-1 text-xs">{label}</CutText>
        <ToolButton icon={Plus} size="iconSm" label={t(`${TEXTS}.addToTimeline`)} onClick={() => onAdd(material)} />
      </div>
    </li>
  )
}
