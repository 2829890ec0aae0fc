/*
 * Checks a scoring rubric and turns one score per metric into a weighted percentage. The
 * calculation divides by each metric's range and by the sum of weights, so it needs a rubric that
 * `validateMetrics` has accepted.
 */
import type { SkillAbMetric } from '#schema/records/skill-run'

/** Throws on the first fault of a scoring rubric. */
export function validateMetrics(metrics: readonly SkillAbMetric[]): void {
  if (metrics.length === 0) throw new Error('A/B test requires at least one metric.')
  if (new Set(metrics.map((metric) => metric.id)).size < metrics.length) throw new Error('A/B metric ids must be unique.')
  for (const { id, weight, minScore, maxScore } of metrics) {
    // Written as a negation so that NaN is refused as well.
    if (!(weight > 0)) throw new Error(`A/B metric ${id} weight must be positive.`)
    if (!(maxScore > minScore)) throw new Error(`A/B metric ${id} maxScore must exceed minScore.`)
  }
}

/** 0 to 100, with two decimals. Every metric needs a score, and no score may be without its metric. */
export function calculateWeightedScore(metrics: readonly SkillAbMetric[], scores: Record<string, number>): number {
  const scored = new Map(Object.entries(scores))
  const unknown = [...scored.keys()].filter((id) => !metrics.some((metric) => metric.id === id))
  if (unknown.length > 0) throw new Error(`Unknown A/B metric scores: ${unknown.join(', ')}.`)
  const missing = metrics.filter((metric) => !scored.has(metric.id))
  if (missing.length > 0) throw new Error(`Missing A/B metric scores: ${missing.map((metric) => metric.id).join(', ')}.`)

  let weighted = 0
  let weights = 0
  for (const { id, weight, minScore, maxScore } of metrics) {
    const score = scored.get(id) as number
    if (!Number.isFinite(score) || score < minScore || score > maxScore) {
      throw new Error(`A/B metric ${id} must be between ${minScore} and ${maxScore}.`)
    }
    weighted += ((score - minScore) / (maxScore - minScore)) * weight
    weights += weight
  }
  // Rounds to hundredths of a percent. With a at 4 of 0 to 5, weight 2, and b at 10 of 1 to 10,
  // weight 1, it is (1.6 + 1) / 3, which gives 86.67.
  return Math.round((weighted / weights) * 10_000) / 100
}
