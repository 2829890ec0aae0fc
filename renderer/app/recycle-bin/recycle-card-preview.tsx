/*
 * Draws the small preview by which a deleted item is recognised, on cards and in rows. The first
 * source that fits is used: preview text, then the production steps of a script node, then a
 * single image if the media list yields nothing, and otherwise a mosaic of the media. The mosaic
 * also receives an icon for the item's kind as its empty cover. The framed flag changes sizes,
 * spacing and decoration, not the choice of source.
 */
import { Check, File, FolderOpen, Globe, Leaf } from 'lucide-react'
import { createElement } from 'react'
import type { RecycleBinItem } from '#bridge/local-store/workspace-folder'
import { createTovanAssetUrl } from '#schema/blob-hash'
import { type JsonRecord, toText } from '#schema/record-reading'
import { SCRIPT_STEPS } from '#schema/scripts/production-steps'
import { classNames, ViewfinderCorners } from '../../foundation/controls'
import { MediaThumbnail } from '../../foundation/media'
import type { IconComponent } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { getWorkbenchNodeDefinition } from '../../workbench/node-types/node-definitions'
import { CollectionCoverMosaic, EmptyCover } from '../../library/collections/collection-cover-mosaic'
import type { CollectionCoverMedia } from '#schema/canvas/cover-media'

/** `framed` is for cards; rows have room for less. */
export function RecycleCardPreview({ item, framed = false }: { item: RecycleBinItem; framed?: boolean }) {
  const empty = (
    <EmptyCover>
      {framed && <ViewfinderCorners />}
      {createElement(iconOf(item), { size: framed ? 24 : 16 })}
    </EmptyCover>
  )
  if (item.previewText) {
    return (
      <p className={framed ? 'size-full px-3 pt-8 break-normal' : 'size-full p-1 break-normal'}>
        <span className={classNames('text-fg-secondary', framed ? 'line-clamp-5 text-xs' : 'line-clamp-3 text-3xs leading-tight')}>
          {item.previewText}
        </span>
      </p>
    )
  }
  // Comes before the media are looked at, so a script node without preview text shows its steps
  // even if it has pictures.
  if (item.nodeType === 'script') return <RecycleScriptPreview done={item.previewScript} framed={framed} />
  const media = recyclePreviewMedia(item)
  // The single hash only steps in when no media entry has a usable address; entries that were
  // dropped do not count.
  if (media.length === 0 && item.previewBlobHash) {
    return <MediaThumbnail kind="image" src={createTovanAssetUrl(item.previewBlobHash)} alt={item.displayName} className="size-full" />
  }
  return <CollectionCoverMosaic media={media} title={item.displayName} empty={empty} />
}

/** How far the production of a script had come. */
function RecycleScriptPreview({ done, framed }: { done: JsonRecord | null; framed: boolean }) {
  const { t } = useI18n()
  // The record is loose JSON, so only a value of exactly true counts as done; a missing record
  // leaves each step open with its number, starting at 1. The fallback to undefined leaves the
  // data-done attribute out instead of writing 'false'. In rows the step names are hidden from
  // view but still there for screen readers.
  return (
    <ol className={classNames('grid w-full grid-cols-4 text-center text-3xs text-fg-secondary', framed ? 'px-3' : '[zoom:0.7]')}>
      {SCRIPT_STEPS.map((step, index) => (
        <li key={step} className="grid justify-items-center gap-1.5">
          <span data-done={done?.[step] === true || undefined} className="recycle-script-step">
            {done?.[step] === true ? <Check size={14} /> : index + 1}
          </span>
          <span className={classNames(!framed && 'sr-only')}>{t(`canvas.nodeCards.script.steps.${step}`)}</span>
        </li>
      ))}
    </ol>
  )
}

/** The pictures that an item is recognised by. */
function recyclePreviewMedia({ previewMedia, displayName }: RecycleBinItem): CollectionCoverMedia[] {
  // An empty result is falsy, which lets the callers below move on to the source address or to
  // undefined.
  const urlOf = (blobHash: unknown) => (toText(blobHash) ? createTovanAssetUrl(toText(blobHash)) : '')
  return previewMedia.flatMap(({ kind, blobHash, sourceUrl, posterBlobHash, alt, createdAt }): CollectionCoverMedia[] => {
    // The stored blob is preferred to the source address. An entry with neither yields an empty
    // array, which flatMap drops.
    const src = urlOf(blobHash) || toText(sourceUrl)
    if (!src) return []
    const media = { src, alt: toText(alt) || displayName, createdAt: toText(createdAt) }
    // Whatever is not a video is shown as an image, so an unknown kind still gets a picture.
    if (kind !== 'video') return [{ ...media, kind: 'image' }]
    return [{ ...media, kind, poster: urlOf(posterBlobHash) || undefined, videoBlobHash: toText(blobHash) || undefined }]
  })
}

/**
 * There is no default case, so a new kind of item needs a case of its own here. A node whose type
 * has no definition gets the plain file icon.
 */
function iconOf({ kind, nodeType }: RecycleBinItem): IconComponent {
  switch (kind) {
    case 'project':
      return FolderOpen
    case 'world':
      return Globe
    case 'asset':
      return Leaf
    case 'node':
      return getWorkbenchNodeDefinition(nodeType ?? '')?.icon ?? File
  }
}
