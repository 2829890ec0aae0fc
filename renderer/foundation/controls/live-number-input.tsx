import { useState } from 'react'
import { NumberInput, type NumberInputProps, readNumber } from './number-input'

interface LiveNumberInputProps extends Omit<NumberInputProps, 'value' | 'onType' | 'onStep' | 'onBlur'> {
  value: number | null | undefined
  /** Without a number while the field holds none. */
  onNumber: (value: number | undefined) => void
}

/** Reports every number on the way. The text stays as it is typed: what becomes of its number may be rounded, or the default of an empty field. */
export function LiveNumberInput({ value, onNumber, ...props }: LiveNumberInputProps) {
  const [typed, setTyped] = useState<string>()
  return (
    <NumberInput
      {...props}
      value={typed ?? value ?? ''}
      onType={(text) => {
        setTyped(text)
        onNumber(readNumber(text))
      }}
      onStep={(next) => {
        setTyped(undefined)
        onNumber(next)
      }}
      onBlur={() => setTyped(undefined)}
    />
  )
}
