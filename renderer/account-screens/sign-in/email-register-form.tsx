/*
 * Renders the registration by email: user name, address with its code, and password. It keeps no
 * state of its own. Every value, error and action comes from the registration object, and each
 * field reports typing through edit and losing focus through leave. The line about the code shows
 * either why the last code lapsed or where the current one went and how long it holds.
 */
import { MAX_PASSWORD_LENGTH } from '#bridge/auth'
import { Button, Field, Input } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { FailureNotice, Form } from '../form-parts'
import { EmailVerificationFields } from '../verification/email-verification-fields'
import { useSecondsUntil } from '../verification/use-seconds-until'
import { MAX_USERNAME_LENGTH } from './field-rules'
import type { RegistrationChallenge } from './registration-state'
import type { Registration } from './use-registration'

export function EmailRegisterForm({ registration, busy }: { registration: Registration; busy: boolean }) {
  const { t } = useI18n()
  const { draft, challenge, notice, errorOf, edit, leave } = registration
  // A notice goes before the sent message. With a local test code there is no message, because
  // receiveCode has already put that code into the draft.
  const status = notice ? (
    <span role="status" className="text-fg-danger">
      {t(`auth.email.${notice}`)}
    </span>
  ) : (
    challenge && !challenge.localTestCode && <CodeSent challenge={challenge} />
  )
  // While a notice is shown, the code field's own error is held back, so that one problem isn't
  // reported twice. The wasSent flag also counts a notice, since dropping a code sets the
  // challenge to null although one had been sent. The submit button needs isReady, unlike the one
  // in the login form.
  return (
    <Form onSubmit={registration.submit}>
      <Field label={t('auth.register.username')} error={errorOf('username')}>
        <Input
          autoComplete="username"
          autoCapitalize="none"
          spellCheck={false}
          maxLength={MAX_USERNAME_LENGTH}
          placeholder={t('auth.register.usernamePlaceholder')}
          value={draft.username}
          onBlur={() => leave('username')}
          onChange={({ target }) => edit('username', target.value)}
        />
      </Field>
      <EmailVerificationFields
        email={draft.email}
        verificationCode={draft.verificationCode}
        emailError={errorOf('email')}
        verificationCodeError={notice ? null : errorOf('verificationCode')}
        status={status}
        retryAt={registration.retryAt}
        wasSent={challenge !== null || notice !== null}
        disabled={busy}
        requestDisabled={!registration.canRequestCode}
        onEmailChange={(email) => edit('email', email)}
        onEmailBlur={() => leave('email')}
        onVerificationCodeChange={(code) => edit('verificationCode', code)}
        onVerificationCodeBlur={() => leave('verificationCode')}
        sendCode={registration.sendCode}
      />
      <Field label={t('auth.password')} error={errorOf('password')}>
        <Input
          type="password"
          autoComplete="new-password"
          maxLength={MAX_PASSWORD_LENGTH}
          placeholder={t('auth.register.passwordPlaceholder')}
          value={draft.password}
          onBlur={() => leave('password')}
          onChange={({ target }) => edit('password', target.value)}
        />
      </Field>
      <Button type="submit" size="lg" loading={busy} disabled={!registration.isReady}>
        {t('auth.register.submit')}
      </Button>
      <FailureNotice>{registration.request.error}</FailureNotice>
    </Form>
  )
}

function CodeSent({ challenge }: { challenge: RegistrationChallenge }) {
  // Rounded up and never below one: 600 seconds give 10 minutes, 61 give 2, and 0 still gives 1.
  const minutes = Math.max(1, Math.ceil(useSecondsUntil(challenge.expiresAt) / 60))
  // The address comes from the challenge, in the normalized form kept when the code was asked for.
  return interpolateMessage(useI18n().t('auth.email.codeSent'), { email: challenge.sentEmail, minutes })
}
