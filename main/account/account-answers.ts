/*
 * Turns the account service's raw answers into the program's own shapes, from snake_case to
 * camelCase. An answer without its essential part (user id, token or challenge id) throws, while
 * lesser fields fall back to a default. A sign-in needs two of these parsers for one answer: the
 * token comes from its headers, the user from its body.
 */
import type { AccountUser, VerificationChallenge } from '#bridge/auth'
import { numberOr, readString, toRecord } from '#schema/record-reading'

export function parseUser(value: unknown): AccountUser {
  const user = toRecord(value)
  const id = readString(user, 'id')
  if (!id) throw new Error('Authentication response did not include a valid user.')
  return {
    id,
    username: readString(user, 'username') ?? null,
    email: readString(user, 'email') ?? null,
    phoneNumberMasked: readString(user, 'phone_number_masked') ?? null,
    phoneBound: user.phone_bound === true,
    displayName: readString(user, 'display_name') ?? null,
    avatarUrl: readString(user, 'avatar_url') ?? null,
    avatarVersion: numberOr(user.avatar_version, 0),
    createdAt: readString(user, 'created_at') ?? '',
    updatedAt: readString(user, 'updated_at') ?? '',
  }
}

export function parseAccessToken({ headers }: Response): string {
  // `Bearer abc` gives `abc`. A bare `Bearer` matches through `$` and becomes empty, so it fails
  // below instead of passing as a token.
  const token = (headers.get('authorization') ?? '').replace(/^bearer(\s+|$)/i, '').trim()
  if (!token) throw new Error('Authentication response did not include an access token.')
  return token
}

/** For codes by e-mail too. */
export function parsePhoneCodeChallenge(value: unknown): VerificationChallenge {
  const answer = toRecord(value)
  const challengeId = readString(answer, 'challenge_id')
  if (!challengeId) throw new Error('Verification response did not include a challenge id.')
  const localTestCode = readString(answer, 'local_test_code')
  return {
    challengeId,
    expiresInSeconds: numberOr(answer.expires_in_seconds, 300),
    retryAfterSeconds: numberOr(answer.retry_after_seconds, 60),
    ...(localTestCode && { localTestCode }),
  }
}
