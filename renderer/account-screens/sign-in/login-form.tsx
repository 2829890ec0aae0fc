/*
 * Renders the sign-in by identifier and password, with the choice to remember them and the ways to
 * recovery and phone sign-in. The values and actions come from the login object; the parent
 * supplies the change of view. A remembered account can be used without typing a password, and the
 * form shows this through the password field's placeholder.
 */
import { Smartphone } from 'lucide-react'
import { Button, Checkbox, classNames, Field, Input } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { FailureNotice, Form } from '../form-parts'
import { IdentifierField, PASSWORD_MASK } from './identifier-field'
import type { Login } from './use-login'

interface LoginFormProps {
  login: Login
  /**
   * True during any request of the dialog, not just a login.
   */
  busy: boolean
  onForgotPassword: () => void
  /** Absent where a sign-in by phone isn't offered. */
  onUsePhone: (() => void) | undefined
}

export function LoginForm({ login, busy, onForgotPassword, onUsePhone }: LoginFormProps) {
  const { t } = useI18n()
  // The storage flag has three states. Null, not known yet, disables the checkbox silently; false
  // disables it and also shows the explanation; true enables it.
  const { draft, hasStoredPassword, secureStorageAvailable } = login
  // With a stored password the field stays empty and shows the mask as a placeholder in the normal
  // text colour, so it looks filled in. The mask is never part of the draft and can't be submitted
  // by mistake. The submit button isn't tied to the fields being valid, so an incomplete form can
  // be sent to login.submit.
  return (
    <Form onSubmit={login.submit}>
      <IdentifierField login={login} />
      <Field label={t('auth.password')} error={login.errorOf('password')}>
        <Input
          type="password"
          autoComplete="current-password"
          className={classNames(hasStoredPassword && 'placeholder:text-fg')}
          placeholder={hasStoredPassword ? PASSWORD_MASK : t('auth.login.passwordPlaceholder')}
          value={draft.password}
          onBlur={() => login.leave('password')}
          onChange={({ target }) => login.edit({ password: target.value })}
        />
      </Field>
      <div className="grid gap-1">
        <div className="flex items-center justify-between gap-3">
          <label className="flex items-center gap-2 text-fg-secondary">
            <Checkbox
              checked={draft.rememberCredentials}
              disabled={busy || !secureStorageAvailable}
              onCheckedChange={(checked) => void login.setRemember(checked === true)}
            />
            {t('auth.login.rememberCredentials')}
          </label>
          <Button type="button" variant="link" size="sm" disabled={busy} onClick={onForgotPassword}>
            {t('auth.login.forgotPassword')}
          </Button>
        </div>
        {secureStorageAvailable === false && (
          <p role="status" className="text-xs text-fg-muted">
            {t('auth.login.rememberUnavailable')}
          </p>
        )}
      </div>
      {onUsePhone && (
        <Button type="button" variant="secondary" iconLeft={<Smartphone />} disabled={busy} onClick={onUsePhone}>
          {t('auth.login.phoneMethod')}
        </Button>
      )}
      <Button type="submit" size="lg" loading={busy}>
        {t('auth.login.submit')}
      </Button>
      <FailureNotice>{login.request.error}</FailureNotice>
    </Form>
  )
}
