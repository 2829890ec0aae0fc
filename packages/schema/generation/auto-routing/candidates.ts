/** Those that pass the test; all of them when none does. */
export function preferring<Candidate>(candidates: Candidate[], test: (candidate: Candidate) => boolean): Candidate[] {
  return candidates.some(test) ? candidates.filter(test) : candidates
}

/** A route is written into its node whenever it differs, so equal scores go by id, whatever order a catalogue arrives in. */
export function bestOf<Candidate>(candidates: Candidate[], rate: (candidate: Candidate) => { id: string; score: number }) {
  const rated = candidates.map((candidate) => ({ candidate, ...rate(candidate) }))
  return rated.sort((left, right) => right.score - left.score || (left.id < right.id ? -1 : 1))[0]?.candidate
}
