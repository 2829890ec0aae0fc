import { JobLane } from '../../foundation/media/job-lane'

export const COVER_FRESH_MS = 30_000

/** A cover takes a whole canvas or world to read. Only cards on the page ask for theirs, and they wait for their turn. */
const reading = new JobLane(3)

/** What a card that has scrolled away asked for is dropped when its turn comes. */
export function readCoverInTurn<Result>(signal: AbortSignal, read: () => Promise<Result>): Promise<Result> {
  return reading.run(async () => {
    signal.throwIfAborted()
    return read()
  })
}
