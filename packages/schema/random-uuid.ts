// Node and the page both have it, but neither's types are known here.
declare const crypto: { randomUUID(): string }

export function createRandomUuid(): string {
  return crypto.randomUUID()
}
