import { useState } from 'react'
import { isOneOf } from '#schema/record-reading'

/** A choice that outlasts the program. The first one is the default; without storage it holds for this once. */
export function useRememberedChoice<Choice extends string>(key: string, choices: readonly [Choice, ...Choice[]]) {
  const [choice, setChoice] = useState(() => {
    const stored = withStorage((storage) => storage.getItem(key))
    return isOneOf(choices, stored) ? stored : choices[0]
  })
  function choose(next: Choice) {
    setChoice(next)
    withStorage((storage) => storage.setItem(key, next))
  }
  return [choice, choose] as const
}

function withStorage<Result>(work: (storage: Storage) => Result): Result | undefined {
  try {
    return work(localStorage)
  } catch {
    return undefined
  }
}
