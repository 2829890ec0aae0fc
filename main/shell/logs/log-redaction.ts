import { PRIVATE_FIELD, redactString } from './redact-string'

const MAX_DEPTH = 5
const MAX_ITEMS = 50
const MAX_FIELDS = 100
/** Of one value in all, in characters. The limits above still let a window or a socket grow to many megabytes. */
const MAX_SIZE = 200_000

/** What was thrown, in the form that logs keep for every failure. */
export function thrownError(thrown: unknown): object {
  return thrown instanceof Error ? thrown : { message: thrown }
}

/** Makes values fit for logs, which users send to others: without secrets, prompts and local paths, and of limited size. */
export class LogRedaction {
  readonly #userData: RegExp

  constructor(userDataFolder: string) {
    // Windows paths also stand in JSON texts, with every backslash doubled.
    const forms = [JSON.stringify(userDataFolder).slice(1, -1), userDataFolder].map((path) => path.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'))
    this.#userData = new RegExp(`(?:${forms.join('|')})(?![\\w.-])`, 'g')
  }

  redactString(text: string): string {
    return redactString(text.replace(this.#userData, '[USER_DATA]'))
  }

  sanitize(value: unknown): unknown {
    return this.#sanitize(value, 0, { left: MAX_SIZE })
  }

  #sanitize(value: unknown, depth: number, room: { left: number }): unknown {
    if (depth > MAX_DEPTH || room.left <= 0) return '[TRUNCATED]'
    room.left -= 1
    if (typeof value === 'number' || typeof value === 'boolean' || value === null) return value
    if (value instanceof Error) return this.#serializeError(value, depth, room)
    if (ArrayBuffer.isView(value)) return `[${value.byteLength} bytes]`
    if (isPrivatePair(value)) return [value[0], '[REDACTED]']
    if (Array.isArray(value)) return value.slice(0, MAX_ITEMS).map((item) => this.#sanitize(item, depth + 1, room))
    if (value instanceof Date || value instanceof URL) return this.#sanitize(value.toJSON(), depth, room)
    if (typeof value === 'object') return this.#sanitizeFields(value, depth, room)
    const text = this.redactString(String(value as string | symbol | bigint | undefined))
    room.left -= text.length
    return text
  }

  #sanitizeFields(record: object, depth: number, room: { left: number }): Record<string, unknown> {
    const names = Object.keys(record).slice(0, MAX_FIELDS)
    return Object.fromEntries(
      names.map((name) => {
        room.left -= name.length
        return [this.redactString(name), PRIVATE_FIELD.test(name) ? '[REDACTED]' : this.#sanitize(record[name as never], depth + 1, room)]
      }),
    )
  }

  /** With the error's own fields, such as `code`, and its cause. */
  #serializeError(error: Error, depth: number, room: { left: number }): Record<string, unknown> {
    const { name, message, stack = '', cause } = error
    return {
      name,
      message: this.#sanitize(message, depth + 1, room),
      stack: this.#sanitize(stack, depth + 1, room),
      ...(cause === undefined ? {} : { cause: this.#sanitize(cause, depth + 1, room) }),
      ...(error instanceof AggregateError && { errors: this.#sanitize(error.errors, depth + 1, room) }),
      ...this.#sanitizeFields(error, depth, room),
    }
  }
}

/** Headers also come as a list of names with their values. */
function isPrivatePair(value: unknown): value is [name: string, value: unknown] {
  const name: unknown = Array.isArray(value) && value.length === 2 && value[0]
  return typeof name === 'string' && /^[\w-]{1,60}$/.test(name) && PRIVATE_FIELD.test(name)
}
