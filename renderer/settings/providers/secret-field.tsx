import { Eye, EyeOff } from 'lucide-react'
import { useState } from 'react'
import { Button, Field, Input } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'

interface SecretFieldProps {
  label: string
  value: string
  placeholder?: string
  className?: string
  autoFocus?: boolean
  onChange: (value: string) => void
}

export function SecretField({ label, value, placeholder, className, autoFocus, onChange }: SecretFieldProps) {
  const { t } = useI18n()
  const [visible, setVisible] = useState(false)
  const toggle = (
    <Button
      type="button"
      variant="ghost"
      size="iconSm"
      className="-mr-2"
      aria-label={t(visible ? 'settings.providers.actions.hideKey' : 'settings.providers.actions.showKey')}
      onClick={() => setVisible(!visible)}
    >
      {visible ? <EyeOff /> : <Eye />}
    </Button>
  )
  return (
    <Field label={label} className={className}>
      <Input
        type={visible ? 'text' : 'password'}
        autoComplete="off"
        autoFocus={autoFocus}
        spellCheck={false}
        value={value}
        placeholder={placeholder}
        suffix={toggle}
        onChange={({ target }) => onChange(target.value)}
      />
    </Field>
  )
}
