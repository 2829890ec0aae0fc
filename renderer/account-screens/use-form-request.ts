import { useState } from 'react'
import { localizeUserError } from '../foundation/errors'
import { useI18n } from '../foundation/texts/i18n'
import type { MessageKey } from '../foundation/texts/messages'

export type FormRequest = ReturnType<typeof useFormRequest>

/** The request behind a form: whether it runs, and what the user reads about its failure. */
export function useFormRequest(logLine: string, fallbackKey: MessageKey = 'common.errors.requestFailed') {
  const { t } = useI18n()
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)

  /** Answers whether it succeeded. `place` may show a failure elsewhere or in other words; what it returns becomes the form's error. */
  async function run(
    request: () => Promise<unknown>,
    place = (message: string, _failure: unknown): string | null => message,
  ): Promise<boolean> {
    setBusy(true)
    setError(null)
    try {
      await request()
      return true
    } catch (failure) {
      console.error(logLine, failure)
      setError(place(localizeUserError(failure, t, fallbackKey), failure))
      return false
    } finally {
      setBusy(false)
    }
  }
  return { busy, error, setError, run }
}
