/** Names under which something of the user's own could travel. */
const DENIED = /name|title|prompt|text|path|file|url|email|phone|password|token|secret|key/i
const MAX_TEXT_LENGTH = 120

/** What may leave the computer of an event's properties. */
export function sanitizeAnalyticsProperties(properties: Readonly<Record<string, unknown>>): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(properties)
      .filter(([name]) => !DENIED.test(name))
      .map(([name, value]) => [name, typeof value === 'string' ? value.slice(0, MAX_TEXT_LENGTH) : value]),
  )
}
