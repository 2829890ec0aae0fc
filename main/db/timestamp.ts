/** The current time as rows hold it: ISO-8601 UTC with milliseconds. Take it once per operation. */
export function timestamp(): string {
  return new Date().toISOString()
}
