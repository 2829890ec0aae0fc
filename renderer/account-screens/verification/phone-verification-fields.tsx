/*
 * Lets the user enter a phone number, request a code by text message and type it in. The number,
 * the code and the challenge live in the proof that the owner passes in; only the waiting time and
 * the request's state are kept here. A successful request sets the wait, hands the challenge to
 * the proof and then moves the focus.
 */
import { useRef, useState } from 'react'
import type { VerificationChallenge } from '#bridge/auth'
import { Button, Field, Input } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { FailureNotice } from '../form-parts'
import { useFormRequest } from '../use-form-request'
import { CodeInput } from './code-input'
import type { AddressProof } from './use-address-proof'
import { useSecondsUntil } from './use-seconds-until'
import { canRequestPhoneVerificationCode, focusUnlessTyping, nextCodeTime } from './verification-rules'

interface PhoneVerificationFieldsProps {
  proof: AddressProof
  disabled: boolean
  requestCode: (phoneNumber: string) => Promise<VerificationChallenge>
}

export function PhoneVerificationFields({ proof, disabled, requestCode }: PhoneVerificationFieldsProps) {
  const { t } = useI18n()
  const request = useFormRequest('Phone verification code request failed.', 'common.errors.smsDeliveryFailed')
  // Lives with this component, so the wait is forgotten when the fields are removed.
  const [retryAt, setRetryAt] = useState(0)
  // Editing the number clears the proof's challenge, so isSent turns false and the countdown ends:
  // another number needn't wait for the first.
  const seconds = useSecondsUntil(proof.isSent ? retryAt : 0)
  const codeInput = useRef<HTMLInputElement>(null)
  async function sendCode() {
    // A rejection ends the function here, so a failed request starts no wait and the button can be
    // used again.
    const challenge = await requestCode(proof.address)
    setRetryAt(nextCodeTime(challenge))
    // The number is the one from the click. If it was edited in the meantime, the proof ignores
    // this challenge.
    proof.receive(proof.address, challenge)
    focusUnlessTyping(codeInput.current)
  }
  return (
    <>
      <Field label={t('auth.phone.number')}>
        <div className="flex gap-2">
          <Input
            type="tel"
            autoFocus
            autoComplete="tel"
            required
            maxLength={32}
            value={proof.address}
            disabled={disabled}
            onChange={({ target }) => {
              proof.setAddress(target.value)
              // The old failure goes away as soon as the number is edited.
              request.setError(null)
            }}
          />
          <Button
            type="button"
            variant="secondary"
            className="flex-none tabular-nums"
            loading={request.busy}
            disabled={disabled || seconds > 0 || !canRequestPhoneVerificationCode(proof.address)}
            onClick={() => void request.run(sendCode)}
          >
            {seconds > 0 ? interpolateMessage(t('auth.phone.resendCountdown'), { seconds }) : t('auth.phone.sendCode')}
          </Button>
        </div>
      </Field>
      <Field label={t('auth.phone.code')} hint={t('auth.phone.validityHint')}>
        <CodeInput ref={codeInput} value={proof.code} disabled={disabled} onCodeChange={proof.setCode} />
      </Field>
      <FailureNotice>{request.error}</FailureNotice>
    </>
  )
}
