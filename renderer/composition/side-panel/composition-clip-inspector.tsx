/*
 * Edits one clip in the side panel, with fields that depend on whether it is a sound, a main track
 * clip or an overlay. It keeps no state of its own: the values are read from the clip, and each
 * change goes out as a patch of just the fields concerned. The caller applies it and passes the
 * clip back in, which is when the fields show the new value. Shares such as volume, scale and
 * position are stored as fractions and edited as percentages.
 */
import { getCrossfadeLimit, getSourceDuration, MAX_CLIP_VOLUME, MIN_OVERLAY_SCALE } from '#schema/canvas/composition/clip-ranges'
import {
  COMPOSITION_AUDIO_ROLES,
  type CompositionClip,
  DEFAULT_CROSSFADE_SECONDS,
  getClipDuration,
  getClipTrack,
  isMainTrackClip,
  MAX_OVERLAY_TRACK,
  MIN_CLIP_DURATION_SECONDS as SHORTEST,
  roundSeconds,
} from '#schema/canvas/composition/composition-clip'
import { formatPreciseDuration } from '#timeline/timecode'
import { Field } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { ChoiceSelect } from '../../foundation/controls/choice-select'
import { NumberField } from '../../foundation/controls/number-field'
import { PanelHeader } from './panel-header'

interface ClipProps {
  clip: CompositionClip
  /** What comes back as the clip has been brought into range. */
  onUpdate: (patch: Partial<CompositionClip>) => void
}

const TEXTS = 'canvas.compositionDialog'

/**
 * A sound gets a role in place of a track. A main track clip gets a note in place of the start
 * field, while sounds and overlays can be moved in time. The two trim fields bound each other: the
 * start can't go beyond the end less the shortest duration, nor the end below the start plus it.
 * Setting the volume also lifts the mute, since a muted clip would stay silent at any volume.
 */
export function CompositionClipInspector({
  clip,
  canTransition,
  onBack,
  onUpdate,
}: ClipProps & { canTransition: boolean; onBack: () => void }) {
  const { t } = useI18n()
  // An untrimmed clip runs from 0 to the end of its source. If that length is unknown too, the end
  // reads as 0, and the upper bound of the trim start is held at 0 instead of going negative.
  const { trimStart = 0, trimEnd = clip.durationSeconds ?? 0, volume = 1 } = clip
  const [isAudio, isMain] = [clip.mediaKind === 'audio', isMainTrackClip(clip)]
  return (
    <>
      <PanelHeader
        title={t(`${TEXTS}.inspector.title`)}
        description={clip.label || t(`${TEXTS}.clip`)}
        back={{ label: t(`${TEXTS}.inspector.back`), onClick: onBack }}
      />
      <div className="grid min-h-0 grid-cols-2 content-start gap-x-3 gap-y-4 overflow-y-auto px-4 pb-4">
        <dl className="col-span-2 grid grid-cols-3 gap-2 rounded-lg bg-card2 p-3">
          <DurationMetric label={t(`${TEXTS}.inspector.duration`)} seconds={getClipDuration(clip)} />
          <DurationMetric label={t(`${TEXTS}.inspector.sourceDuration`)} seconds={getSourceDuration(clip) ?? 0} />
          {!isAudio && <DurationMetric label={t(`${TEXTS}.inspector.plannedDuration`)} seconds={clip.sourceEditorialDurationSeconds} />}
        </dl>
        {isAudio ? (
          <Field label={t(`${TEXTS}.fields.audioRole`)}>
            <ChoiceSelect
              label={t(`${TEXTS}.fields.audioRole`)}
              value={clip.audioRole ?? 'voice'}
              choices={COMPOSITION_AUDIO_ROLES}
              nameOf={(role) => t(`${TEXTS}.audioRoles.${role}`)}
              onChange={(audioRole) => onUpdate({ audioRole })}
            />
          </Field>
        ) : (
          <NumberField
            label={t(`${TEXTS}.fields.track`)}
            value={getClipTrack(clip)}
            min={0}
            max={MAX_OVERLAY_TRACK}
            onChange={(track) => onUpdate({ track })}
          />
        )}
        {isMain ? (
          <p className="self-end text-xs text-fg-muted">{t(`${TEXTS}.inspector.mainTrackTiming`)}</p>
        ) : (
          <NumberField
            label={t(`${TEXTS}.fields.startOffset`)}
            value={clip.startOffset ?? 0}
            min={0}
            step={0.1}
            onChange={(startOffset) => onUpdate({ startOffset })}
          />
        )}
        <NumberField
          label={t(`${TEXTS}.fields.trimStart`)}
          value={trimStart}
          min={0}
          max={roundSeconds(Math.max(0, trimEnd - SHORTEST))}
          step={0.1}
          onChange={(seconds) => onUpdate({ trimStart: seconds })}
        />
        <NumberField
          label={t(`${TEXTS}.fields.trimEnd`)}
          value={trimEnd}
          min={roundSeconds(trimStart + SHORTEST)}
          max={clip.durationSeconds}
          step={0.1}
          onChange={(seconds) => onUpdate({ trimEnd: seconds })}
        />
        {canTransition && <TransitionFields {...{ clip, onUpdate }} />}
        <NumberField
          label={t(`${TEXTS}.fields.volume`)}
          value={toPercent(volume)}
          min={0}
          max={MAX_CLIP_VOLUME * 100}
          suffix="%"
          onChange={(percent) => onUpdate({ volume: Math.max(0, percent) / 100, muted: false })}
        />
        {!isAudio && !isMain && <OverlayFields {...{ clip, onUpdate }} />}
      </div>
    </>
  )
}

/**
 * Rounding hides the error of binary fractions: 0.29 * 100 gives 28.999999999999996, which is
 * shown as 29. It also means that a finer stored share is shown as a whole percentage.
 */
const toPercent = (share: number) => Math.round(share * 100)

/**
 * A change of type writes the whole transition: a cut has duration 0, and a crossfade begins at
 * the default length. The length can then be edited up to the limit for the clip's duration. For a
 * very short clip that limit may lie below the shortest duration, so the maximum is raised to it
 * and never falls below the minimum.
 */
function TransitionFields({ clip, onUpdate }: ClipProps) {
  const { t } = useI18n()
  // A clip without a transition reads as a cut of 0 s, so the duration field stays hidden.
  const { type = 'cut', durationSeconds = 0 } = clip.transitionIn ?? {}
  return (
    <>
      <Field label={t(`${TEXTS}.fields.transition`)}>
        <ChoiceSelect
          label={t(`${TEXTS}.fields.transition`)}
          value={type}
          choices={['cut', 'crossfade']}
          nameOf={(choice) => t(`${TEXTS}.transitions.${choice}`)}
          onChange={(choice) =>
            onUpdate({ transitionIn: { type: choice, durationSeconds: choice === 'cut' ? 0 : DEFAULT_CROSSFADE_SECONDS } })
          }
        />
      </Field>
      {type === 'crossfade' && (
        <NumberField
          label={t(`${TEXTS}.fields.transitionDuration`)}
          {...{ value: durationSeconds, min: SHORTEST, max: Math.max(SHORTEST, getCrossfadeLimit(getClipDuration(clip))), step: 0.1 }}
          onChange={(seconds) => onUpdate({ transitionIn: { type, durationSeconds: seconds } })}
        />
      )}
    </>
  )
}

/**
 * Scale and position are shares of the frame, and the position's upper bound is what the scale
 * leaves free. At scale 0.4 both x and y go up to 60 %, and at full scale only 0 is left.
 */
function OverlayFields({ clip, onUpdate }: ClipProps) {
  const { t } = useI18n()
  // An overlay without a scale counts as full size, which leaves no room to move it.
  const { scale = 1 } = clip
  return (
    <>
      <NumberField
        label={t(`${TEXTS}.fields.scale`)}
        value={toPercent(scale)}
        min={toPercent(MIN_OVERLAY_SCALE)}
        max={100}
        suffix="%"
        onChange={(percent) => onUpdate({ scale: percent / 100 })}
      />
      {(['x', 'y'] as const).map((axis) => (
        <NumberField
          key={axis}
          label={t(`${TEXTS}.fields.${axis}`)}
          value={toPercent(clip[axis] ?? 0)}
          min={0}
          max={100 - toPercent(scale)}
          suffix="%"
          onChange={(percent) => onUpdate({ [axis]: percent / 100 })}
        />
      ))}
    </>
  )
}

/**
 * An undefined duration is given as not available, while 0 is formatted like any other number. The
 * term comes first in the markup, as a description list needs, and the reversed column puts it
 * below its value.
 */
function DurationMetric({ label, seconds }: { label: string; seconds: number | undefined }) {
  const { t } = useI18n()
  return (
    <div className="flex min-w-0 flex-col-reverse">
      <dt className="truncate text-xs text-fg-muted">{label}</dt>
      <dd className="font-semibold tabular-nums">
        {seconds === undefined ? t(`${TEXTS}.inspector.notAvailable`) : formatPreciseDuration(seconds)}
      </dd>
    </div>
  )
}
