/** How long a shot plays when nothing tells it. */
export const DEFAULT_KIE_VIDEO_DURATION_SECONDS = 5

/** At most one decimal, and none that is zero: "5", "4.3". */
export function formatScriptDurationSeconds(seconds: number): string {
  return String(Math.round(seconds * 10) / 10)
}
