/** The shorter of two that are equally near, since seconds cost money. `durations` ascend. */
export function nearestVideoDuration(durations: readonly number[], seconds: number): number {
  return durations.reduce((best, each) => (Math.abs(each - seconds) < Math.abs(best - seconds) ? each : best), durations[0] ?? seconds)
}

/** The gap between neighbours, when it is the same everywhere. */
export function commonDurationStep(durations: readonly number[]): number | undefined {
  const gaps = new Set(durations.slice(1).map((seconds, index) => seconds - (durations[index] ?? 0)))
  return gaps.size === 1 ? [...gaps][0] : undefined
}

/** The durations that get a printed number: round ones, and each end that has room beside them. */
export function videoDurationTicks(durations: readonly number[]): number[] {
  if (durations.length <= 3 || (durations.length <= 7 && commonDurationStep(durations) !== 1)) return [...durations]
  const [minimum, maximum] = [Math.min(...durations), Math.max(...durations)]
  const spacing = Math.max(5, Math.ceil((maximum - minimum) / 30) * 5)
  const round = durations.filter((seconds) => seconds % spacing === 0)
  const isFreeEnd = (seconds: number) =>
    (seconds === minimum || seconds === maximum) && round.every((tick) => Math.abs(tick - seconds) >= spacing / 2)
  return durations.filter((seconds) => round.includes(seconds) || isFreeEnd(seconds))
}
