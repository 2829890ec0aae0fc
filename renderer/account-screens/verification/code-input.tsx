import { Input, type InputProps } from '../../foundation/controls'
import { readCode } from './verification-rules'

export function CodeInput({ onCodeChange, ...props }: InputProps & { onCodeChange: (code: string) => void }) {
  return (
    <Input
      autoComplete="one-time-code"
      inputMode="numeric"
      {...props}
      className="tabular-nums"
      onChange={({ target }) => onCodeChange(readCode(target.value))}
    />
  )
}
