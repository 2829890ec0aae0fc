import { type ComponentProps, type ReactNode, useEffect, useState } from 'react'
import { classNames } from '../controls'
import { useAbsence } from './absent-media'
import './media.css'
import { MediaNote } from './media-note'
import type { ImageDetail } from './prepare-session-image'
import { useSessionImageSource } from './use-session-image-source'

export interface ImageWithFallbackProps extends Omit<ComponentProps<'img'>, 'src'> {
  src?: string | null | undefined
  alt: string
  /** Nothing is loaded while it isn't. */
  active?: boolean
  sourceDetail?: ImageDetail
  /** For the box that stands in while the image loads or when it can't be shown. */
  fallbackClassName?: string | undefined
}

/** An image of the size that is wanted, or a quiet box of the same size while there is none. */
export function ImageWithFallback({
  src,
  alt,
  active = true,
  sourceDetail = 'preview',
  className,
  fallbackClassName,
  onError,
  ...props
}: ImageWithFallbackProps) {
  const { source, loading, failed, deferred } = useSessionImageSource(src, sourceDetail, active)
  const [brokenSource, setBrokenSource] = useState<string>()
  const absence = useAbsence(src)
  useEffect(() => () => setBrokenSource(undefined), [src, sourceDetail, active, absence])

  // The whole image stays on the screen until its smaller copy is ready.
  const [original, setOriginal] = useState<string>()
  const shown = source ?? (loading && original === src ? original : undefined)
  const shownOriginal = shown === src ? shown : undefined
  if (shownOriginal !== original) setOriginal(shownOriginal)

  const placeholder = (content?: ReactNode) => (
    <span
      {...(alt ? { role: 'img', 'aria-label': alt } : { 'aria-hidden': true })}
      className={classNames('media-placeholder', className, fallbackClassName)}
    >
      {content}
    </span>
  )
  if (absence) return placeholder(<MediaNote reason={absence} />)
  if (deferred || (loading && !shown)) return placeholder()
  if (failed || !shown || shown === brokenSource) return placeholder(<MediaNote reason="missing" />)
  return (
    <img
      // Small copies come undecoded, and would leave a frame blank.
      decoding={sourceDetail === 'thumbnail' ? 'sync' : 'async'}
      draggable={false}
      loading={shown.startsWith('blob:') ? 'eager' : 'lazy'}
      {...props}
      src={shown}
      alt={alt}
      className={className}
      onError={(event) => {
        setBrokenSource(shown)
        onError?.(event)
      }}
    />
  )
}

/** Fills its box, which may cut the image's edges off. */
export function CoverImage({ className, ...props }: ImageWithFallbackProps) {
  return <ImageWithFallback {...props} className={classNames('cover-media', className)} />
}
