/*
 * Draws the fixed column of track names at the inline start of the timeline, one label per entry
 * of `tracks`. It takes no part in the scrolling itself: `scrollTop` is subtracted from each row's
 * top, so the labels keep level with their rows.
 */
import { AudioLines, Clapperboard, Layers, Mic, Music } from 'lucide-react'
import { COMPOSITION_AUDIO_ROLES, COMPOSITION_AUDIO_TRACKS } from '#schema/canvas/composition/composition-clip'
import { getRowTop, LABEL_COLUMN_WIDTH, TIMELINE_RULER_HEIGHT, TRACK_HEIGHT } from '#timeline/timeline-geometry'
import { type Translate, useI18n } from '../../foundation/texts/i18n'

const ROLE_ICONS = { voice: Mic, music: Music, sfx: AudioLines }

export function TrackLabels({ tracks, scrollTop }: { tracks: readonly number[]; scrollTop: number }) {
  const { t } = useI18n()
  // The ruler-high block comes last so that it paints over labels that have scrolled up under it.
  return (
    <div className="absolute inset-y-0 border-e border-border bg-card" style={{ width: LABEL_COLUMN_WIDTH }}>
      {tracks.map((track, row) => {
        // The track number picks icon and name, while the index in the list sets the height.
        const { Icon, label } = getTrackLabel(track, t)
        return (
          <div
            key={track}
            className="absolute inset-x-0 grid place-content-center justify-items-center gap-1 px-1 text-center text-2xs text-fg-secondary"
            style={{ top: getRowTop(row) - scrollTop, height: TRACK_HEIGHT }}
          >
            <Icon size={15} />
            {label}
          </div>
        )
      })}
      <div className="relative bg-card" style={{ height: TIMELINE_RULER_HEIGHT }} />
    </div>
  )
}

function getTrackLabel(track: number, t: Translate) {
  // Roles are tried before the numbers, so track 2 is an overlay only when no role has it.
  const role = COMPOSITION_AUDIO_ROLES.find((candidate) => COMPOSITION_AUDIO_TRACKS[candidate] === track)
  if (role) return { Icon: ROLE_ICONS[role], label: t(`canvas.compositionDialog.track.${role}`) }
  if (track === 0) return { Icon: Clapperboard, label: t('canvas.compositionDialog.track.base') }
  return { Icon: Layers, label: `${t('canvas.compositionDialog.track.overlayLabel')} ${track}` }
}
