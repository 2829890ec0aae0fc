import { isRecord, type JsonRecord } from '#schema/record-reading'

const MAX_ARGUMENTS = 10

/** Reads the arguments of a console call as an entry of the runtime log. Nothing of it is redacted yet. */
export function captureConsoleEntry(values: readonly unknown[]): { event: string; details: JsonRecord } {
  let event = 'console'
  const details: JsonRecord = {}
  const message: string[] = []
  for (const value of values.slice(0, MAX_ARGUMENTS)) {
    const record = typeof value === 'string' ? parseRecord(value) : undefined
    if (value instanceof Error) details.error = value
    else if (record) {
      Object.assign(details, record)
      if (typeof record.event === 'string' && record.event) event = record.event
    } else if (typeof value === 'string') {
      const area = /^\[TovanStudio\]\[([^\]]+)\]/i.exec(value)?.[1]
      if (area) event = `tovan:${area}`
      message.push(value)
    } else if (isRecord(value)) Object.assign(details, value)
    else if (!Array.isArray(value)) message.push(String(value))
  }
  if (message.length > 0) details.message = message.join(' ')
  return { event, details }
}

function parseRecord(text: string): JsonRecord | undefined {
  if (!/^\s*\{/.test(text)) return undefined
  try {
    const value: unknown = JSON.parse(text)
    return isRecord(value) ? value : undefined
  } catch {
    return undefined
  }
}
