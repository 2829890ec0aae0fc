import type { ReactNode } from 'react'
import { MediaThumbnail } from '../../foundation/media'
import { collectionMediaZoomClassName } from '../../foundation/page-chrome'
import './collection-cover-mosaic.css'
import type { CollectionCoverMedia } from '#schema/canvas/cover-media'

export interface CollectionCoverMosaicProps {
  /** The first four count. */
  media: readonly CollectionCoverMedia[]
  /** Names pictures that have no name of their own. */
  title: string
  /** Shown when there are none. */
  empty: ReactNode
}

export function CollectionCoverMosaic({ media, title, empty }: CollectionCoverMosaicProps) {
  const shown = media.slice(0, 4)
  if (shown.length === 0) return empty
  return (
    <div className="cover-mosaic" data-count={shown.length}>
      {shown.map(({ kind, src, poster, videoBlobHash, alt }) => (
        <MediaThumbnail
          key={src}
          kind={kind}
          src={src}
          poster={poster}
          videoBlobHash={videoBlobHash}
          alt={alt || title}
          imageClassName={collectionMediaZoomClassName}
        />
      ))}
    </div>
  )
}

/** The frame of a card or row that has no picture yet. */
export function EmptyCover({ children }: { children: ReactNode }) {
  return <div className="empty-cover">{children}</div>
}
