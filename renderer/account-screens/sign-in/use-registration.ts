/*
 * Drives registration by email: a requested code becomes a challenge in the form's state, a timer
 * drops it when it expires, and submitting sends the draft together with the challenge's id. The
 * draft, the challenge, the server's complaints and the waiting times by address share one state,
 * changed through functional updates so that late answers meet the newest draft.
 */
import { useEffect, useState } from 'react'
import { readTechnicalErrorCode } from '../../foundation/errors'
import { useI18n } from '../../foundation/texts/i18n'
import { useAuth } from '../../library/account/account-context'
import { useFormRequest } from '../use-form-request'
import { normalizeIdentifier } from '../verification/verification-rules'
import { fieldError } from './field-rules'
import {
  closeRegistration,
  completeRegistration,
  dropChallenge,
  EMPTY_REGISTRATION,
  editRegistration,
  type RegistrationField,
  receiveCode,
  refusedField,
  registrationProblems,
} from './registration-state'

export type Registration = ReturnType<typeof useRegistration>

/** The register tab. A half-filled form and its code are still there when the user comes back from their mailbox. */
export function useRegistration() {
  const { t } = useI18n()
  const { dialogOpen, requestEmailRegistrationCode, registerWithEmail } = useAuth()
  const [state, setState] = useState(EMPTY_REGISTRATION)
  const request = useFormRequest('Registration request failed.', 'common.errors.authenticationFailed')
  const { draft, challenge, touched, serverErrors } = state
  const problems = registrationProblems(state)
  const isReady = Object.values(problems).every((problem) => !problem)

  // Nothing happens on opening; the cleanup does the closing, also when the component goes away.
  useEffect(() => (dialogOpen ? () => setState(closeRegistration) : undefined), [dialogOpen])
  useEffect(() => {
    if (!challenge) return
    // A time already past gives a negative delay, which fires at once. Replacing the challenge
    // clears its timer, so an old one can't drop a newer code.
    const timer = setTimeout(() => setState((current) => dropChallenge(current, 'expired')), challenge.expiresAt - Date.now())
    return () => clearTimeout(timer)
  }, [challenge])

  function placeAtField(message: string, failure: unknown) {
    // A refusal that belongs to a field is shown there, and the null keeps it from appearing again
    // as the form's error.
    const field = refusedField(readTechnicalErrorCode(failure))
    if (!field) return message
    setState((current) => ({ ...current, serverErrors: { [field]: message } }))
    return null
  }

  function submit() {
    if (!challenge || !isReady) return
    // Timers stand still while the computer sleeps.
    if (challenge.expiresAt <= Date.now()) return setState((current) => dropChallenge(current, 'expired'))
    setState((current) => ({ ...current, serverErrors: {} }))
    void request.run(async () => {
      // Both values come from the render that submitted, so typing during the request doesn't
      // alter what is sent. The form is completed only after success.
      await registerWithEmail({ ...draft, challengeId: challenge.challengeId })
      setState((current) => completeRegistration(current, draft.email))
    }, placeAtField)
  }

  return {
    ...state,
    request,
    isReady,
    canRequestCode: !problems.username && !problems.email,
    retryAt: state.retryAtByEmail.get(normalizeIdentifier(draft.email)) ?? 0,
    submit,
    errorOf: (field: RegistrationField) => fieldError(touched[field], problems[field], serverErrors[field], t),
    edit: (field: RegistrationField, value: string) => {
      setState((current) => editRegistration(current, field, value))
      request.setError(null)
    },
    leave: (field: RegistrationField) => {
      if (draft[field].trim()) setState((current) => ({ ...current, touched: { ...current.touched, [field]: true } }))
    },
    sendCode: async () => {
      // The draft from before the wait goes along to receiveCode, which can then tell whether the
      // address has changed since. The time is read after the answer, so the waiting time counts
      // from its arrival. A failure passes on to the caller.
      const sent = await requestEmailRegistrationCode({ username: draft.username, email: draft.email })
      const now = Date.now()
      setState((current) => receiveCode(current, draft, sent, now))
    },
    clearFailures: () => {
      setState((current) => ({ ...current, serverErrors: {} }))
      request.setError(null)
    },
  }
}
