import { type MouseEvent, useRef } from 'react'
import { MediaPlayer, type MediaPlayerProps, mediaPlayerLabels } from '../../foundation/media'
import { useI18n } from '../../foundation/texts/i18n'
import './node-media-player.css'

/** A press that travels further than this many screen pixels moved the node. */
const CLICK_TRAVEL = 4

/** A player by whose picture the node can also be dragged: only a click plays. */
export function NodeMediaPlayer(props: Omit<MediaPlayerProps, 'labels'>) {
  const { t } = useI18n()
  const press = useRef({ x: 0, y: 0 })

  function swallowClickOfDrag(event: MouseEvent) {
    const travel = Math.hypot(event.clientX - press.current.x, event.clientY - press.current.y)
    if (event.detail > 0 && travel > CLICK_TRAVEL) event.stopPropagation()
  }

  return (
    <div
      className="node-media-player"
      onMouseDownCapture={({ clientX, clientY }) => {
        press.current = { x: clientX, y: clientY }
      }}
      onClickCapture={swallowClickOfDrag}
    >
      <MediaPlayer {...props} labels={mediaPlayerLabels(t, props.kind)} />
    </div>
  )
}
