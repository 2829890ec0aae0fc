import { toRecord, toText } from '../record-reading'

const ERROR_CLASS = /^\s*(?:[A-Z]\w*)?Error:\s*/

/** The most exact text of anything that was thrown. */
export function technicalMessage(error: unknown): string {
  const { detail, message } = toRecord(error)
  const text = typeof error === 'string' ? error : toText(detail) || message
  return typeof text === 'string' ? text.replace(ERROR_CLASS, '').trim() : failureMessage(error ?? '').trim()
}

/** An error's message, or the text form of anything else that was thrown. */
export function failureMessage(error: unknown): string {
  const { message } = toRecord(error)
  if (typeof message === 'string') return message
  try {
    return String(error)
  } catch {
    // An object without a prototype has no text form.
    return ''
  }
}
