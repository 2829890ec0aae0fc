/** At most one decimal, and none that is zero: "5", "4.3". */
export function formatScriptDurationSeconds(seconds: number): string {
  return String(Math.round(seconds * 10) / 10)
}
