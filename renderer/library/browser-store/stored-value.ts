/** A JSON value in the browser's storage, where an older version may have kept it under another key. */
export class StoredValue<Value> {
  readonly key: string
  readonly #read: (value: unknown) => Value | undefined
  readonly #olderKey: string | undefined

  /** `read` answers undefined for what it can't make sense of. */
  constructor(key: string, read: (value: unknown) => Value | undefined, olderKey?: string) {
    this.key = key
    this.#read = read
    this.#olderKey = olderKey
  }

  /** Undefined when nothing is stored, and when it can't be read. */
  get(): Value | undefined {
    const text = localStorage.getItem(this.key) ?? (this.#olderKey === undefined ? null : localStorage.getItem(this.#olderKey))
    return text === null ? undefined : this.#parse(text)
  }

  /** What can't be read may be the user's work of another version: it moves to a key of its own. */
  set(value: Value): void {
    const stored = localStorage.getItem(this.key)
    if (stored !== null && this.#parse(stored) === undefined) localStorage.setItem(`${this.key}:unreadable-${Date.now()}`, stored)
    localStorage.setItem(this.key, JSON.stringify(value))
  }

  clear(): void {
    localStorage.removeItem(this.key)
    if (this.#olderKey !== undefined) localStorage.removeItem(this.#olderKey)
  }

  #parse(text: string): Value | undefined {
    try {
      return this.#read(JSON.parse(text))
    } catch {
      return undefined
    }
  }
}

/** Puts the values back as they were when one of them can't be stored, most often because the storage is full. */
export function storeTogether(keys: readonly string[], store: () => void): void {
  const before = keys.map((key) => [key, localStorage.getItem(key)] as const)
  try {
    store()
  } catch (error) {
    for (const [key] of before) localStorage.removeItem(key)
    for (const [key, text] of before) if (text !== null) localStorage.setItem(key, text)
    throw error
  }
}
