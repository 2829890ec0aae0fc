/*
 * Lets a character's voice be chosen, heard and, for an uploaded one, given a gender. The stored
 * value is parsed into a selection, with a default standing in while there is none, and that
 * selection drives the button's text, the picker and the preview. Choices leave through `onChange`
 * as whole profiles; the component stores nothing but whether the popover is open. The picker is
 * mounted anew when the kind or gender of the voice changes, so that its first tab fits again.
 */
import { ChevronDown, Mic } from 'lucide-react'
import { useId, useMemo, useState } from 'react'
import { voiceDisplayName } from '#schema/production/voices/voice-presentation'
import { readCharacterVoiceProfile } from '#schema/production/voices/voice-profile'
import type { JsonRecord } from '#schema/record-reading'
import { useVoicePreview, VoicePreviewButton } from '../../asset-controls'
import { Button, Segment, Segments } from '../../foundation/controls'
import { Popover, PopoverContent, PopoverTrigger } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { type UploadedVoices, VoicePicker } from './voice-picker'

/**
 * Extends the upload props, which are passed on to the picker untouched.
 */
export interface CharacterVoiceSelectorProps extends UploadedVoices {
  /** As the character stores it. */
  value: JsonRecord
  /** Tells the voice that is shown while a new character has none. That one is never reported. */
  readDefault: (() => JsonRecord) | undefined
  disabled?: boolean
  /**
   * Gets a complete profile to store in place of the old one, not a patch.
   */
  onChange: (profile: JsonRecord) => void
}

export function CharacterVoiceSelector({ value, readDefault, disabled = false, onChange, ...uploaded }: CharacterVoiceSelectorProps) {
  const { t, locale } = useI18n()
  // Ties the label to the button. The button is labelled by both the field label and itself, so a
  // screen reader reads the field's name and then the chosen voice.
  const id = useId()
  // Controlled from here because choosing a voice has to close the popover, which it wouldn't do
  // by itself.
  const [open, setOpen] = useState(false)
  // One preview serves the cards in the picker and the button beside the trigger, so they share
  // the same playback state.
  const preview = useVoicePreview()
  // A value that can't be read as a profile falls through to the default, and without a usable
  // default the result is null. The default is for display: it reaches the character just when the
  // user picks it. `readDefault` is a dependency, so a new function leads to a new suggestion.
  const selection = useMemo(() => readCharacterVoiceProfile(value) ?? readCharacterVoiceProfile(readDefault?.()), [value, readDefault])
  // Anything that isn't `builtin` counts as uploaded. No selection counts as neither, so the
  // gender choice stays hidden.
  const isUploaded = selection !== null && selection.source !== 'builtin'
  // Part of the picker's key. Going from a built-in male voice to an uploaded one without gender
  // changes the key from `false:male` to `true:undefined`; the new picker then opens on the
  // `custom` tab. Without the key the tabs would keep their old one, since the first tab is a
  // default that is read on mounting.
  const gender = selection?.gender
  return (
    <div>
      <span id={`${id}label`} className="field-label">
        {t('worlds.voices.fieldLabel')}
      </span>
      <div className="flex items-center gap-2">
        <Popover modal switchGroup="select" open={open} onOpenChange={setOpen}>
          <PopoverTrigger asChild>
            <Button
              id={id}
              type="button"
              variant="secondary"
              aria-labelledby={`${id}label ${id}`}
              iconLeft={<Mic />}
              iconRight={<ChevronDown />}
              disabled={disabled}
              className="min-w-0 flex-1"
            >
              <span className="flex-1 truncate text-left">
                {selection ? voiceDisplayName(selection, locale) : t('worlds.voices.selectionRequired')}
              </span>
            </Button>
          </PopoverTrigger>
          <PopoverContent
            align="start"
            sideOffset={6}
            collisionPadding={16}
            aria-labelledby={`${id}label`}
            className="flex max-h-[min(40rem,var(--radix-popover-content-available-height))] w-144 max-w-[calc(100vw-2rem)] flex-col p-0"
          >
            <VoicePicker
              // An uploaded voice is chosen as soon as it has arrived.
              key={`${isUploaded}:${gender}`}
              {...uploaded}
              firstTab={isUploaded ? 'custom' : gender === 'female' ? 'female' : 'male'}
              selection={selection}
              preview={preview}
              onChoose={(voice) => {
                setOpen(false)
                // The spread turns the typed profile into a plain record, the form in which the
                // character stores it.
                onChange({ ...voice })
              }}
            />
          </PopoverContent>
        </Popover>
        {selection && <VoicePreviewButton voice={selection} preview={preview} />}
      </div>
      {isUploaded && (
        <div className="mt-2 flex flex-wrap items-center gap-2 text-xs text-fg-secondary">
          {t('worlds.voices.genderLabel')}
          <Segments
            aria-label={t('worlds.voices.genderLabel')}
            value={selection.gender ?? ''}
            onValueChange={(chosen) => onChange({ ...value, gender: chosen })}
          >
            <Segment value="male">{t('worlds.voices.male')}</Segment>
            <Segment value="female">{t('worlds.voices.female')}</Segment>
          </Segments>
          {!selection.gender && <span className="text-2xs text-fg-muted">{t('worlds.voices.genderOptional')}</span>}
        </div>
      )}
      <p className="field-message">{t('worlds.voices.referenceHint')}</p>
    </div>
  )
}
