/*
 * Uploads diagnostics for the last hour, day or week and shows the support code that comes back.
 * The chosen span becomes start and end timestamps only when the button is pressed, so a card left
 * open still reports up to the present. The mutation holds the outcome, and failures are turned
 * into readable text before they are shown.
 */
import { useMutation } from '@tanstack/react-query'
import { Upload } from 'lucide-react'
import { useState } from 'react'
import { Button } from '../foundation/controls'
import { localizeUserError, readTechnicalErrorMessage } from '../foundation/errors'
import { type Translate, useI18n } from '../foundation/texts/i18n'
import { interpolateMessage } from '../foundation/texts/interpolate-message'
import { FeedbackLine } from './feedback-line'
import { SelectField } from './select-field'
import { CardHeading, SettingsCard } from './settings-card'

const HOUR_MS = 3_600_000
/**
 * The keys double as the select's values and as the type of the range state. A day comes to
 * 86,400,000 ms and a week to 604,800,000 ms.
 */
const RANGE_MS = { hour: HOUR_MS, day: 24 * HOUR_MS, week: 7 * 24 * HOUR_MS }

export function DiagnosticsSettingsCard() {
  const { t } = useI18n()
  // Undefined where the page runs without the desktop bridge. The upload button is then disabled,
  // which is what the non-null assertion in the mutation relies on.
  const bridge = window.tovan?.diagnostics
  const [range, setRange] = useState<keyof typeof RANGE_MS>('day')
  const upload = useMutation({
    mutationFn() {
      // One reading of the clock: a week and a millisecond is refused.
      const now = Date.now()
      // Pressed at 12:00 UTC with the hour range, this sends 11:00 to 12:00.
      return bridge!.upload({ rangeStart: new Date(now - RANGE_MS[range]).toISOString(), rangeEnd: new Date(now).toISOString() })
    },
  })
  return (
    <SettingsCard>
      <CardHeading title={t('settings.diagnostics.title')} description={t('settings.diagnostics.privacy')} />
      <div className="flex flex-wrap items-end gap-2">
        <SelectField
          label={t('settings.diagnostics.range')}
          className="w-56"
          value={range}
          options={[
            { value: 'hour', label: t('settings.diagnostics.lastHour') },
            { value: 'day', label: t('settings.diagnostics.lastDay') },
            { value: 'week', label: t('settings.diagnostics.lastWeek') },
          ]}
          onChange={setRange}
        />
        <Button variant="secondary" iconLeft={<Upload />} loading={upload.isPending} disabled={!bridge} onClick={() => upload.mutate()}>
          {t('settings.diagnostics.upload')}
        </Button>
      </div>
      {upload.data && <FeedbackLine text={interpolateMessage(t('settings.diagnostics.uploaded'), { code: upload.data.supportCode })} />}
      {upload.error && <FeedbackLine failed text={describeFailure(upload.error, t)} />}
    </SettingsCard>
  )
}

function describeFailure(failure: unknown, t: Translate): string {
  const message = readTechnicalErrorMessage(failure)
  // Known failures are recognised by how their message begins, so rewording them at the source
  // would drop them to the general text below.
  if (message.startsWith('[DIAGNOSTICS_NOT_CONFIGURED]')) return t('settings.diagnostics.notSetUp')
  if (message.startsWith('Sign in before')) return t('settings.diagnostics.signInFirst')
  return localizeUserError(failure, t, 'settings.diagnostics.failed')
}
