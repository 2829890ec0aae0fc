import { useState } from 'react'
import { Input, type InputProps } from './input'

export interface ComposedInputProps extends Omit<InputProps, 'value' | 'onChange'> {
  value: string | number
  onText: (text: string) => void
}

/** For a text that is changed while it is typed: replacing it under an input method would end what that composes. */
export function ComposedInput({ value, onText, ...props }: ComposedInputProps) {
  const [composed, setComposed] = useState<string>()
  return (
    <Input
      {...props}
      value={composed ?? value}
      onChange={({ target, nativeEvent }) => {
        if (nativeEvent instanceof InputEvent && nativeEvent.isComposing) setComposed(target.value)
        else onText(target.value)
      }}
      onCompositionEnd={({ currentTarget }) => {
        setComposed(undefined)
        onText(currentTarget.value)
      }}
    />
  )
}
