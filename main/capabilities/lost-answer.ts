import { toRecord } from '#schema/record-reading'
import { describeFailure, isRetryableNetworkFailure, MediaProviderError, mayHaveBeenReceived, submissionUnknown } from '../media-providers'

/** Says of an order to the user's own text model whose answer was lost on the way that it may have been carried out and paid for. */
export async function tellingOfLostAnswer<Result>(ask: () => Promise<Result>): Promise<Result> {
  try {
    return await ask()
  } catch (error) {
    throw isAnswerLost(error) ? submissionUnknown(MediaProviderError, error) : error
  }
}

function isAnswerLost(error: unknown): boolean {
  const { mayBePaid } = toRecord(error)
  if (typeof mayBePaid === 'boolean') return mayBePaid
  return isRetryableNetworkFailure(describeFailure(error)) && mayHaveBeenReceived(error)
}
