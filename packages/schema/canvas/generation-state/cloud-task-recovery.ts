/** Only the way to the cloud or to the disk was interrupted. */
export const CLOUD_TRANSPORT_CODES: ReadonlySet<string> = new Set([
  'CLOUD_NETWORK_ERROR',
  'CLOUD_REQUEST_TIMEOUT',
  'GENERATION_SUBMISSION_BUSY',
  'CLOUD_ASSET_DOWNLOAD_FAILED',
  'CLOUD_ASSET_STORE_FAILED',
])
/** After these a run is over for the studio, and its task may go on in the cloud and be paid for. */
export const UNCONFIRMED_CLOUD_CODES: ReadonlySet<string> = new Set([
  ...CLOUD_TRANSPORT_CODES,
  'GENERATION_TASK_TIMEOUT',
  'AUTHENTICATION_REQUIRED',
  'TOKEN_INVALID',
  'TOKEN_MISSING',
  'UNAUTHORIZED',
])

/** For a failure of which only the message is known, with its code in front. */
export const isUnconfirmedCloudFailure = (message: string): boolean => UNCONFIRMED_CLOUD_CODES.has(/^\[(\w+)\]/.exec(message)?.[1] ?? '')
