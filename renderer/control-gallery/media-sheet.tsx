/*
 * Shows thumbnails and media players in their different states, each with a caption. The pictures
 * and the clip come from bundled files, and the players take their labels from the current texts.
 * Nothing is stored here: the real players run themselves, while the bare controls are drawn from
 * fixed values.
 */
import { AudioLines, Clapperboard } from 'lucide-react'
import type { ReactNode } from 'react'
import { ViewfinderCorners } from '../foundation/controls'
import { MediaPlayer, MediaPlayerControls, mediaPlayerLabels, MediaThumbnail } from '../foundation/media'
import { useI18n } from '../foundation/texts/i18n'
import harbourPicture from './harbour.svg'
import harbourVideo from './harbour.webm'
import linyuePicture from './linyue.svg'
import { Group, Sheet } from './sheet'

export function MediaSheet() {
  return (
    <Sheet label="Pictures and players" className="grid gap-8">
      <Group title="Thumbnails">
        <Thumbnails />
      </Group>
      <Group title="Players">
        <Players />
      </Group>
    </Sheet>
  )
}

/**
 * Shared by the thumbnails so that only their state differs. With the default spacing scale,
 * `w-44` is 176 px, and 176 × 9 / 16 gives the height of 99 px.
 */
const SIZE = 'h-[99px] w-44 rounded-lg'

/**
 * Covers the states a thumbnail can be in. `data:,` is a valid address with no image data, so
 * loading fails without a network request. The last one has neither source nor poster and is left
 * with its fallback.
 */
function Thumbnails() {
  return (
    <div className="flex gap-4">
      <Named name="Picture">
        <MediaThumbnail kind="image" alt="Harbour" src={harbourPicture} className={SIZE} />
      </Named>
      <Named name="Portrait">
        <MediaThumbnail kind="image" alt="林月" src={linyuePicture} className={SIZE} />
      </Named>
      <Named name="Video">
        <MediaThumbnail kind="video" alt="Harbour" poster={harbourPicture} src={harbourVideo} className={SIZE} />
      </Named>
      <Named name="On its way">
        <MediaThumbnail kind="image" alt="Harbour" src={harbourPicture} active={false} className={SIZE} />
      </Named>
      <Named name="Can't be shown">
        <MediaThumbnail kind="image" alt="Harbour" src="data:," className={SIZE} />
      </Named>
      <Named name="Video without a picture">
        <MediaThumbnail
          kind="video"
          alt="Shot 7"
          className={`bg-card ${SIZE}`}
          fallback={
            <>
              <ViewfinderCorners className="inset-2.5" />
              <Clapperboard size={22} className="text-fg-muted" />
            </>
          }
        />
      </Named>
    </div>
  )
}

/**
 * The sound player plays the same clip as the video player, with its kind set to audio, so it
 * needs a placeholder where the picture would be.
 */
function Players() {
  const { t } = useI18n()
  // Used by the video player and by the bare controls beside it.
  const video = mediaPlayerLabels(t, 'video')
  const waveform = <AudioLines size={48} className="text-node-audio" />
  // The bare controls do not move, because their handlers do nothing. Their times check the hour
  // format and a fraction: 3725 s is 1:02:05, and 5025.5 s is 1:23:45 and a half.
  return (
    <div className="flex items-start gap-6">
      <Named name="Video">
        <MediaPlayer kind="video" src={harbourVideo} poster={harbourPicture} labels={video} className="h-[270px] w-[480px] rounded-lg" />
      </Named>
      <Named name="Sound">
        <MediaPlayer
          kind="audio"
          src={harbourVideo}
          durationHint={4}
          labels={mediaPlayerLabels(t, 'audio')}
          placeholder={waveform}
          className="h-[180px] w-[320px] rounded-lg bg-card"
        />
      </Named>
      <Named name="Controls while playing">
        <div className="w-80 rounded-lg bg-card2">
          <MediaPlayerControls
            isPlaying
            isFullscreen
            currentTime={3725}
            duration={5025.5}
            volume={0.4}
            variant="panel"
            labels={video}
            onTogglePlay={() => {}}
            onSeek={() => {}}
            onVolumeChange={() => {}}
            onToggleFullscreen={() => {}}
          />
        </div>
      </Named>
    </div>
  )
}

/**
 * Puts the caption below its sample and ties the two together as a figure.
 */
function Named({ name, children }: { name: string; children: ReactNode }) {
  return (
    <figure className="m-0 grid gap-2">
      {children}
      <figcaption className="text-2xs text-fg-muted">{name}</figcaption>
    </figure>
  )
}
