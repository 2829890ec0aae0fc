/** Whose assistant conversations, inputs and generation operations a row belongs to; null is the signed-out user. */
export function toOwnerKey(userId: string | null): string {
  return userId === null ? 'anonymous' : `user:${userId}`
}
