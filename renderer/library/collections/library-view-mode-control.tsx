/*
 * Lets the user switch a library between cards and list; the caller owns the value and is told of
 * each choice.
 */
import { LayoutGrid, List } from 'lucide-react'
import { Segment, Segments } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import type { LibraryViewMode } from './library-view-mode'

interface LibraryViewModeControlProps {
  value: LibraryViewMode
  onValueChange: (value: LibraryViewMode) => void
}

/**
 * The chosen value is narrowed to the two known modes, so anything other than `list` is reported
 * as `cards`.
 */
export function LibraryViewModeControl({ value, onValueChange }: LibraryViewModeControlProps) {
  const { t } = useI18n()
  return (
    <Segments
      aria-label={t('common.display.label')}
      value={value}
      onValueChange={(chosen) => onValueChange(chosen === 'list' ? 'list' : 'cards')}
    >
      <Segment value="cards">
        <LayoutGrid />
        {t('common.display.cards')}
      </Segment>
      <Segment value="list">
        <List />
        {t('common.display.list')}
      </Segment>
    </Segments>
  )
}
