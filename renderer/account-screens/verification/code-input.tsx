/*
 * Wraps the text input for one-time codes, so its owner gets what readCode makes of the text: "123
 * 456-7" arrives as 123456.
 */
import { ComposedInput, type ComposedInputProps } from '../../foundation/controls'
import { readCode } from './verification-rules'

export function CodeInput({ onCodeChange, ...props }: Omit<ComposedInputProps, 'onText'> & { onCodeChange: (code: string) => void }) {
  return (
    <ComposedInput
      autoComplete="one-time-code"
      inputMode="numeric"
      {...props}
      className="tabular-nums"
      onText={(text) => onCodeChange(readCode(text))}
    />
  )
}
