/** The current time as rows hold it: ISO-8601 UTC with milliseconds. Take it once per operation. */
export function timestamp(): string {
  return new Date().toISOString()
}

/** The time of a change is later than that of the one before it, which a computer with another clock may have made. */
export function timestampAfter(previous: string, now = timestamp()): string {
  const next = new Date(Date.parse(previous) + 1)
  return previous > now && !Number.isNaN(next.getTime()) ? next.toISOString() : now
}
