import { Mic, Pause, Play } from 'lucide-react'
import type { SyntheticEvent } from 'react'
import { voiceDisplayName } from '#schema/production/voices/voice-presentation'
import { readCharacterVoiceProfile } from '#schema/production/voices/voice-profile'
import { Button, classNames } from '../../foundation/controls'
import { WithTooltip } from '../../foundation/overlays'
import { CutText } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { useVoicePreview, type VoicePreview } from './use-voice-preview'

const keepHere = (event: SyntheticEvent) => event.stopPropagation()

/** A voice's name and its sample. What lies around it, such as a node's title, hears of no press. */
export function CharacterVoiceSummary({ value, compact = false }: { value: unknown; compact?: boolean }) {
  const { locale } = useI18n()
  const preview = useVoicePreview()
  const voice = readCharacterVoiceProfile(value)
  if (!voice) return null
  return (
    <span
      className="inline-flex min-w-0 items-center gap-1 text-xs text-fg-secondary"
      onClick={keepHere}
      onDoubleClick={keepHere}
      onPointerDown={keepHere}
    >
      <Mic size={14} className="flex-none" />
      <CutText>{voiceDisplayName(voice, locale)}</CutText>
      <VoicePreviewButton voice={voice} preview={preview} className={compact ? 'size-5' : undefined} />
    </span>
  )
}

export function VoicePreviewButton({
  voice,
  preview,
  className,
}: {
  voice: { sampleBlobHash: string }
  preview: VoicePreview
  className?: string
}) {
  const isPlaying = preview.playingBlobHash === voice.sampleBlobHash
  const label = useI18n().t(isPlaying ? 'worlds.voices.pause' : 'worlds.voices.preview')
  return (
    <WithTooltip tooltip={label} side="top">
      <Button
        type="button"
        variant="ghost"
        size="iconSm"
        round
        aria-label={label}
        className={classNames(isPlaying && 'text-accent', className)}
        onClick={() => preview.toggle(voice)}
      >
        {isPlaying ? <Pause size={14} /> : <Play size={14} />}
      </Button>
    </WithTooltip>
  )
}
