/*
 * Lets the user enter an email address, ask for a code and type it in. EmailVerificationFields
 * draws the inputs and the button but leaves the values and the waiting time to its owner, while
 * EmailProofFields connects it to an address proof and keeps the waiting times itself. Sending
 * runs through useFormRequest, which supplies the busy state and the error under the fields; after
 * success the focus may move on to the code.
 */
import { type ReactNode, useRef, useState } from 'react'
import type { VerificationChallenge } from '#bridge/auth'
import { Button, Field, Input } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { appToast } from '../../foundation/toasts'
import { FailureNotice } from '../form-parts'
import { useFormRequest } from '../use-form-request'
import { CodeInput } from './code-input'
import type { AddressProof } from './use-address-proof'
import { useSecondsUntil } from './use-seconds-until'
import { focusUnlessTyping, isValidEmailAddress, MAX_EMAIL_LENGTH, nextCodeTime, normalizeIdentifier } from './verification-rules'

interface EmailVerificationFieldsProps {
  email: string
  verificationCode: string
  emailError?: string | null
  verificationCodeError?: string | null
  /** The line under the code while that has no error. */
  status: ReactNode
  /** From when another code may be asked for. */
  retryAt: number
  /**
   * Changes only the button's wording, from sending to sending again; the lock on the button comes
   * from retryAt.
   */
  wasSent: boolean
  disabled: boolean
  /** The focus begins here: in the address, or on the button when that can't be changed. */
  autoFocus?: boolean
  emailReadOnly?: boolean
  /**
   * Lets the owner hold back the button for its own reasons, on top of the checks for the wait and
   * the address.
   */
  requestDisabled?: boolean
  onEmailChange: (email: string) => void
  onEmailBlur?: () => void
  onVerificationCodeChange: (code: string) => void
  onVerificationCodeBlur?: () => void
  /**
   * Must reject when sending fails: the rejection is what brings up the warning and keeps the
   * focus where it is.
   */
  sendCode: () => Promise<void>
}

export function EmailVerificationFields({ email, disabled, ...props }: EmailVerificationFieldsProps) {
  const { t } = useI18n()
  const request = useFormRequest('Email verification code request failed.', 'common.errors.emailDeliveryFailed')
  // Above zero it locks the button and replaces its label with the countdown. An owner without a
  // wait passes 0 as retryAt.
  const seconds = useSecondsUntil(props.retryAt)
  const codeInput = useRef<HTMLInputElement>(null)
  const sendLabel = t(props.wasSent ? 'auth.email.resendCode' : 'auth.email.sendCode')
  // Used as the place function of the request: the failure appears as a toast, and returning the
  // message keeps it under the fields too.
  const warn = (message: string) => {
    appToast.warning(message)
    return message
  }
  async function sendCode() {
    await props.sendCode()
    // Reached only after success, because a rejection above leaves the function first.
    focusUnlessTyping(codeInput.current)
  }
  return (
    <>
      <Field label={t('auth.email.address')} error={props.emailError}>
        <div className="flex gap-2">
          <Input
            // The type "email" would take blanks and capitals away under the user's hands.
            inputMode="email"
            autoFocus={props.autoFocus && !props.emailReadOnly}
            autoComplete="email"
            spellCheck={false}
            required
            maxLength={MAX_EMAIL_LENGTH}
            placeholder={t('auth.email.placeholder')}
            value={email}
            disabled={disabled}
            readOnly={props.emailReadOnly}
            onBlur={props.onEmailBlur}
            onChange={({ target }) => {
              props.onEmailChange(target.value)
              // An error about the last request says nothing of the new address.
              request.setError(null)
            }}
          />
          <Button
            type="button"
            autoFocus={props.autoFocus && props.emailReadOnly}
            variant="secondary"
            className="flex-none tabular-nums"
            loading={request.busy}
            disabled={disabled || props.requestDisabled || seconds > 0 || !isValidEmailAddress(email)}
            onClick={() => void request.run(sendCode, warn)}
          >
            {seconds > 0 ? interpolateMessage(t('auth.email.resendCountdown'), { seconds }) : sendLabel}
          </Button>
        </div>
      </Field>
      <Field label={t('auth.email.code')} error={props.verificationCodeError} hint={props.status}>
        <CodeInput
          ref={codeInput}
          placeholder={t('auth.email.codePlaceholder')}
          value={props.verificationCode}
          disabled={disabled}
          onBlur={props.onVerificationCodeBlur}
          onCodeChange={props.onVerificationCodeChange}
        />
      </Field>
      <FailureNotice>{request.error}</FailureNotice>
    </>
  )
}

/** By address and for the life of the page: closing a dialog doesn't lift the wait for the next code. */
const emailCooldownExpiresAt = new Map<string, number>()

interface EmailProofFieldsProps {
  proof: AddressProof
  disabled: boolean
  emailReadOnly?: boolean
  /**
   * Gets the address as it was typed; only the key for the waiting time is normalized.
   */
  requestCode: (email: string) => Promise<VerificationChallenge>
}

/** The fields for a form that only wants the proven address, and leaves the waiting times to them. */
export function EmailProofFields({ proof, requestCode, ...props }: EmailProofFieldsProps) {
  const { t } = useI18n()
  // While a local test code is present and the proof counts as sent, the hint about validity is
  // left out.
  const [testCode, setTestCode] = useState<string>()
  async function sendCode() {
    const challenge = await requestCode(proof.address)
    // The wait is noted under the address asked for, even if the user has changed it meanwhile and
    // receive ignores the challenge. Going back to that address, in other capitals too, finds the
    // wait again. The map isn't React state and causes no render by itself; the updates beside it
    // do.
    emailCooldownExpiresAt.set(normalizeIdentifier(proof.address), nextCodeTime(challenge))
    setTestCode(challenge.localTestCode)
    proof.receive(proof.address, challenge)
  }
  return (
    <EmailVerificationFields
      {...props}
      autoFocus
      email={proof.address}
      verificationCode={proof.code}
      status={!(testCode && proof.isSent) && t('auth.email.validityHint')}
      retryAt={emailCooldownExpiresAt.get(normalizeIdentifier(proof.address)) ?? 0}
      wasSent={proof.isSent}
      onEmailChange={proof.setAddress}
      onVerificationCodeChange={proof.setCode}
      sendCode={sendCode}
    />
  )
}
