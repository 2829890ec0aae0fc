/*
 * Offers voices in three tabs: built-in male, built-in female and uploaded. Built-in voices come
 * from the catalogue, sorted for the reader's language, and become character profiles when chosen;
 * uploaded ones are profiles already. All tabs draw the same card and share one preview. The
 * picker keeps no selection itself: it marks the one it is given and reports a choice to its
 * parent.
 */
import { Check, FileAudio, Mars, Upload, Venus } from 'lucide-react'
import { DEFAULT_VOICE_CATALOG } from '#schema/production/voices/voice-catalogue'
import { type CharacterVoiceProfile, createCharacterVoiceProfile } from '#schema/production/voices/voice-profile'
import { voiceDescription, voiceDisplayName } from '#schema/production/voices/voice-presentation'
import { promptLanguage } from '#schema/prompts/prompt-text'
import { type VoicePreview, VoicePreviewButton } from '../../asset-controls'
import { Button, classNames, Tabs, TabsContent, TabsList, TabsTrigger } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import type { Locale } from '../../foundation/texts/text-tree'

/**
 * Shared with the selector that hosts the picker, so these props pass through it without being
 * named again.
 */
export interface UploadedVoices {
  customVoices?: readonly CharacterVoiceProfile[]
  customVoiceUploadLoading?: boolean
  /**
   * Without this handler the upload button isn't shown, while the voices already uploaded can
   * still be chosen.
   */
  onUploadCustomVoice?: () => void
}

interface VoicePickerProps extends UploadedVoices {
  /**
   * Taken from `TABS`, so a tab that is added there is accepted here without another edit. It is
   * read on mounting; a later change doesn't switch the tab.
   */
  firstTab: (typeof TABS)[number]['id']
  selection: CharacterVoiceProfile | null
  preview: VoicePreview
  /**
   * Gets a full profile from either source, never a bare catalogue entry.
   */
  onChoose: (voice: CharacterVoiceProfile) => void
}

/**
 * Each id serves as the tab's value and as the end of its text key under `worlds.voices`, so a new
 * tab needs both a text and a `TabsContent`. `as const` keeps the ids as literal types.
 */
const TABS = [
  { id: 'male', Icon: Mars },
  { id: 'female', Icon: Venus },
  { id: 'custom', Icon: FileAudio },
] as const

/**
 * The height may shrink to nothing and the overflow scrolls, so a long list moves inside its tab
 * while the tab bar stays in place.
 */
const LIST = 'grid min-h-0 auto-rows-max grid-cols-2 gap-2 overflow-y-auto p-3 -outline-offset-2'

/** The built-in voices by gender, and those that were uploaded to the world. */
export function VoicePicker(props: VoicePickerProps) {
  const { t, locale } = useI18n()
  const { selection, preview, onChoose } = props
  return (
    <Tabs defaultValue={props.firstTab} className="flex min-h-0 flex-col">
      <TabsList className="mx-3 mt-3 flex w-auto flex-none self-stretch">
        {TABS.map(({ id, Icon }) => (
          <TabsTrigger key={id} value={id} className="flex flex-1 items-center justify-center gap-1.5">
            <Icon size={14} />
            {t(`worlds.voices.${id}`)}
          </TabsTrigger>
        ))}
      </TabsList>
      {(['male', 'female'] as const).map((gender) => (
        <TabsContent key={gender} value={gender} className={LIST}>
          {listVoices(gender, locale).map((voice) => (
            <VoiceCard
              key={voice.id}
              {...{ voice, preview }}
              description={voiceDescription(voice, locale)}
              previewText={voice.previewText}
              selected={selection?.id === voice.id}
              onChoose={() => onChoose(createCharacterVoiceProfile(voice))}
            />
          ))}
        </TabsContent>
      ))}
      <TabsContent value="custom" className={LIST}>
        <UploadedVoiceList {...props} />
      </TabsContent>
    </Tabs>
  )
}

/** Those that speak the reader's language come first. */
function listVoices(gender: 'male' | 'female', locale: Locale) {
  const voices = DEFAULT_VOICE_CATALOG.filter((voice) => voice.gender === gender)
  // The language is detected from the sample's text. The number is 1 for the reader's language and
  // 0 for another, so that two voices can be subtracted.
  const speaks = ({ previewText }: (typeof voices)[number]) => Number(promptLanguage(previewText) === locale)
  // The sort is stable and keeps the catalogue's order within both groups: voices A, B, C, D
  // scoring 0, 1, 0, 1 come out as B, D, A, C. `toSorted` works on a copy.
  return voices.toSorted((first, second) => speaks(second) - speaks(first))
}

/**
 * Lists the uploaded voices under a line with the hint and the upload button. That line and the
 * empty message span both columns of the grid.
 */
function UploadedVoiceList({
  customVoices = [],
  customVoiceUploadLoading,
  onUploadCustomVoice,
  selection,
  preview,
  onChoose,
}: VoicePickerProps) {
  const { t } = useI18n()
  return (
    <>
      <div className="col-span-full flex items-center gap-4">
        <p className="flex-1 text-xs text-fg-muted">{t('worlds.voices.customHint')}</p>
        {onUploadCustomVoice && (
          <Button
            type="button"
            variant="secondary"
            iconLeft={<Upload />}
            loading={customVoiceUploadLoading}
            onClick={() => onUploadCustomVoice()}
          >
            {t(customVoiceUploadLoading ? 'worlds.voices.uploading' : 'worlds.voices.upload')}
          </Button>
        )}
      </div>
      {customVoices.length === 0 && <p className="col-span-full py-8 text-center text-fg-muted">{t('worlds.voices.customEmpty')}</p>}
      {customVoices.map((voice) => {
        // Compares the audio itself, since a stored profile may lack an id. With nothing selected
        // the left side is undefined and doesn't match. Choosing the same sample again keeps the
        // gender that the user set on the character, which the uploaded voice may not carry.
        const isSameSample = selection?.sampleBlobHash === voice.sampleBlobHash
        // The id is compared just when the voice has one; otherwise two missing ids would count as
        // equal and mark the wrong card.
        return (
          <VoiceCard
            key={voice.id ?? voice.sampleBlobHash}
            {...{ voice, preview }}
            description={voice.sampleFileName ?? t('worlds.voices.customFile')}
            selected={isSameSample || (voice.id !== undefined && selection?.id === voice.id)}
            onChoose={() => onChoose(isSameSample && selection.gender ? { ...voice, gender: selection.gender } : voice)}
          />
        )
      })}
    </>
  )
}

/**
 * Asks for no more than a card needs, so both catalogue entries and character profiles fit.
 */
interface VoiceCardProps {
  voice: { id?: string; name: string; sampleBlobHash: string }
  description: string
  /** What the sample says. */
  previewText?: string
  /**
   * Decided by the list, because built-in voices are matched by id and uploaded ones by sample
   * too.
   */
  selected: boolean
  preview: VoicePreview
  onChoose: () => void
}

/**
 * The preview button lies over the card as a sibling: a button inside a button isn't valid HTML,
 * and a click on it would also choose the voice. The right padding of the first two text lines
 * keeps them clear of it.
 */
function VoiceCard({ voice, description, previewText, selected, preview, onChoose }: VoiceCardProps) {
  const { locale } = useI18n()
  return (
    <div className="relative">
      <Button
        type="button"
        variant="none"
        aria-pressed={selected}
        className={classNames(
          'w-full flex-col items-stretch gap-0.5 rounded-md px-3 py-2 text-left',
          selected ? 'bg-fill-selected inset-ring inset-ring-brand-muted' : 'bg-card3 hover:bg-card4',
        )}
        onClick={onChoose}
      >
        <span className="flex items-center gap-1.5 pr-7 font-medium">
          <span className="truncate">{voiceDisplayName(voice, locale)}</span>
          {selected && <Check size={14} className="flex-none text-accent" />}
        </span>
        <span className="truncate pr-7 text-xs text-fg-secondary">{description}</span>
        {previewText && (
          <span title={previewText} className="truncate text-2xs text-fg-muted">
            “{previewText}”
          </span>
        )}
      </Button>
      <VoicePreviewButton voice={voice} preview={preview} className="absolute top-1.5 right-1.5" />
    </div>
  )
}
