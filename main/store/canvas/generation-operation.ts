import { AsyncLocalStorage } from 'node:async_hooks'

/** A piece of an assistant's work. When it is repeated, it finds the tasks that it created the first time and pays for no new ones. */
export interface GenerationOperation {
  id: string
  /** Fingerprint of what the operation was asked to do. */
  inputHash: string
  /** Number of the next task. Each repetition begins with the same one. */
  ordinal: number
  /** Tasks of one group, and how many of them may run at once. */
  concurrencyGroup?: string
  concurrencyLimit?: number
}

const operations = new AsyncLocalStorage<GenerationOperation>()

/** Everything that the action starts and awaits belongs to the operation. */
export function withGenerationOperation<Result>(operation: GenerationOperation, action: () => Result): Result {
  return operations.run(operation, action)
}

export function generationOperation(): GenerationOperation | undefined {
  return operations.getStore()
}
