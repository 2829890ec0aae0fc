/** A smooth curve through four evenly spaced values, between the middle two. */
export function between(before, from, to, after, t) {
  return from + 0.5 * t * (to - before + t * (2 * before - 5 * from + 4 * to - after + t * (3 * (from - to) + after - before)))
}

/** The curve through values that are spread evenly over one cycle. */
export function cyclic(values, phase) {
  const place = (((phase % 1) + 1) % 1) * values.length
  const at = (step) => values[(Math.floor(place) + step + values.length) % values.length]
  return between(at(-1), at(0), at(1), at(2), place % 1)
}

/** 0 up to `from`, 1 from `to` on. */
export function ease(value, from, to) {
  const t = Math.min(1, Math.max(0, (value - from) / (to - from)))
  return t * t * (3 - 2 * t)
}
