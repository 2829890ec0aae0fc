/*
 * Asks for a new password twice and tells the owner whether the pair can be sent. The owner holds
 * the value, starts it from NO_NEW_PASSWORD and gets a whole new object with each edit.
 */
import { MAX_PASSWORD_LENGTH, MIN_PASSWORD_LENGTH } from '#bridge/auth'
import { Field, Input } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'

export interface NewPassword {
  password: string
  confirmation: string
}

export const NO_NEW_PASSWORD: NewPassword = { password: '', confirmation: '' }

export function isNewPasswordReady({ password, confirmation }: NewPassword): boolean {
  // Two equal passwords still fail when too short. The upper limit is left to the inputs'
  // maxLength.
  return password.length >= MIN_PASSWORD_LENGTH && confirmation === password
}

interface NewPasswordFieldsProps {
  value: NewPassword
  disabled: boolean
  onChange: (value: NewPassword) => void
}

export function NewPasswordFields({ value, disabled, onChange }: NewPasswordFieldsProps) {
  const { t } = useI18n()
  // An empty confirmation isn't a mismatch yet, but "abc" against "abcd" is.
  const differs = value.confirmation !== '' && value.confirmation !== value.password
  // Called as a function, not used as a component, which would be a new type on each render and
  // cost the input its focus.
  const input = (field: keyof NewPassword, placeholder?: string) => (
    <Input
      type="password"
      autoComplete="new-password"
      maxLength={MAX_PASSWORD_LENGTH}
      placeholder={placeholder}
      value={value[field]}
      disabled={disabled}
      onChange={({ target }) => onChange({ ...value, [field]: target.value })}
    />
  )
  return (
    <>
      <Field label={t('account.passwordReset.newPassword')}>{input('password', t('auth.register.passwordPlaceholder'))}</Field>
      <Field label={t('account.passwordReset.confirmPassword')} error={differs && t('account.passwordReset.mismatch')}>
        {input('confirmation')}
      </Field>
    </>
  )
}
