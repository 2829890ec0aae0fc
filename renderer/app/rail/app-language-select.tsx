/*
 * Lets the user switch the interface language from the rail. The trigger shows a short text, the
 * list opens to its right, and a choice goes straight to setLocale.
 */
import { Select, SelectContent, SelectItem, SelectTrigger } from '../../foundation/controls'
import { WithTooltip } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { LOCALES } from '../../foundation/texts/text-tree'

export function AppLanguageSelect() {
  const { locale, setLocale, t } = useI18n()
  // The visible text is only a short form, so this label serves as both tooltip and accessible
  // name.
  const label = t('appShell.language.label')
  return (
    <Select
      variant="plain"
      value={locale}
      onValueChange={(value) => {
        // Looking the value up in LOCALES narrows it to a known locale, and anything else is
        // ignored.
        const chosen = LOCALES.find((known) => known === value)
        if (chosen) setLocale(chosen)
      }}
    >
      <WithTooltip tooltip={label} side="right">
        <SelectTrigger showChevron={false} aria-label={label} className="rail-button justify-center">
          {t('appShell.language.short')}
        </SelectTrigger>
      </WithTooltip>
      <SelectContent side="right" align="end" sideOffset={12}>
        {LOCALES.map((language) => (
          <SelectItem key={language} value={language}>
            {t(`appShell.language.${language}`)}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  )
}
