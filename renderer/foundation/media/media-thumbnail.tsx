/*
 * Finds the picture that stands for an image or a video and draws it in a box. The box is watched
 * for its distance from the visible part of the page, and the result is handed down to hold back
 * loading. A video tries the caller's poster, then a stored one, then a frame taken for the
 * session, and the outcome is drawn in the same way as an image. A poster that fails leads to a
 * new render with the next choice.
 */
import { type ReactNode, useContext, useRef, useState } from 'react'
import { createTovanAssetUrl } from '#schema/blob-hash'
import { classNames } from '../controls'
import type { PosterFrame } from './capture-poster'
import { useAbsence } from './absent-media'
import { CoverImage } from './image-with-fallback'
import type { ImageDetail } from './prepare-session-image'
import { MediaNote } from './media-note'
import { useNearViewport } from './use-near-viewport'
import { hasSessionImageSource, useSessionImageSource } from './use-session-image-source'
import { useSessionVideoPoster } from './use-session-video-poster'
import { CanStorePosters, useStoredVideoPosterSource } from './use-stored-video-poster'

interface Picture {
  src?: string | null | undefined
  sourceDetail?: ImageDetail
  imageClassName?: string | undefined
  /** Shown when there is no picture. */
  fallback?: ReactNode
}

interface Video extends Picture {
  /** A poster that the caller knows. Without one that can be shown, a frame of the video is found. */
  poster?: string | null | undefined
  posterFrame?: PosterFrame
  videoBlobHash?: string | null | undefined
}

export interface MediaThumbnailProps extends Video {
  kind: 'image' | 'video'
  alt: string
  className?: string | undefined
  active?: boolean
  /** The caller knows what is on the screen and sets `active` by it. */
  viewportManaged?: boolean
}

/** A small picture of an image or a video. It loads when it comes near the visible part of the page. */
export function MediaThumbnail({ kind, alt, className, active = true, viewportManaged = false, ...media }: MediaThumbnailProps) {
  const box = useRef<HTMLDivElement>(null)
  // For a video the poster is looked up, since `src` is the video itself there.
  const isCached = hasSessionImageSource(kind === 'video' ? media.poster : media.src, media.sourceDetail)
  const isNear = useNearViewport(box, active, viewportManaged, isCached)
  const Content = kind === 'video' ? VideoPicture : ImagePicture
  return (
    <div ref={box} {...(alt && { role: 'img', 'aria-label': alt })} className={classNames('relative overflow-hidden', className)}>
      <Content {...media} isNear={isNear} />
    </div>
  )
}

function VideoPicture({
  poster,
  posterFrame,
  videoBlobHash,
  src,
  isNear,
  sourceDetail = 'thumbnail',
  ...rest
}: Video & { isNear: boolean }) {
  const canStore = useContext(CanStorePosters)
  // Keeps the address that broke and not just a flag, so another poster gets its own try.
  const [broken, setBroken] = useState<string>()
  // A load that fails ends in a placeholder without calling `onError`, so it has to be noticed
  // here. `broken` covers the image that loads but can't be shown.
  const { failed } = useSessionImageSource(poster, sourceDetail, isNear)
  const usable = poster && !failed && poster !== broken ? poster : undefined
  const stored = useStoredVideoPosterSource(videoBlobHash, isNear && !usable, posterFrame)
  // A frame is taken only where no poster can be stored: the video has no hash, or there is no
  // place to write to. Otherwise the stored poster is waited for.
  const takesFrame = isNear && !usable && (!videoBlobHash || !canStore)
  const video = src || (videoBlobHash && createTovanAssetUrl(videoBlobHash))
  // Hooks have to run in every render, so an undefined source stands for not wanting a frame.
  const frame = useSessionVideoPoster(takesFrame ? video : undefined, posterFrame)
  const absence = useAbsence(video)
  return (
    <ImagePicture
      {...rest}
      {...(absence && { fallback: <MediaNote reason={absence} /> })}
      sourceDetail={sourceDetail}
      isNear={isNear}
      src={usable ?? stored ?? frame}
      onError={() => setBroken(usable)}
    />
  )
}

function ImagePicture({
  src,
  sourceDetail = 'thumbnail',
  imageClassName,
  fallback,
  isNear,
  onError,
}: Picture & { isNear: boolean; onError?: () => void }) {
  if (src) {
    // The box around it carries the label, so the image has an empty `alt` and isn't read out
    // twice.
    return (
      <CoverImage
        src={src}
        alt=""
        active={isNear}
        sourceDetail={sourceDetail}
        loading="eager"
        className={imageClassName}
        onError={onError}
      />
    )
  }
  return fallback && <div className="grid size-full place-items-center">{fallback}</div>
}
