import type { ComponentProps } from 'react'
import { assetBytesUrl } from '../asset-bytes'
import { classNames } from '../controls'
import './media.css'
import { useSessionVideoPoster } from './use-session-video-poster'

export interface CoverVideoProps extends ComponentProps<'video'> {
  /** Shows a still of the video, which is then loaded only when it is played. */
  cachePoster?: boolean
}

/** Fills its box, which may cut the picture's edges off. */
export function CoverVideo({ cachePoster = false, poster, preload, src, className, ...props }: CoverVideoProps) {
  const still = useSessionVideoPoster(cachePoster && !poster ? src : undefined)
  return (
    <video
      draggable={false}
      {...props}
      src={src && assetBytesUrl(src)}
      poster={poster || still}
      preload={still && preload !== 'auto' ? 'none' : preload}
      className={classNames('cover-media', className)}
    />
  )
}
