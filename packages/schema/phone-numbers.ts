/** Without what people write between the digits. The tests below take this form. */
export function compactPhoneNumber(text: string): string {
  return text.replace(/[\s()-]/g, '')
}

export function isMainlandMobileNumber(compact: string): boolean {
  return /^1[3-9]\d{9}$/.test(compact)
}

export function isInternationalNumber(compact: string): boolean {
  return /^(\+|00)[1-9]\d{7,14}$/.test(compact)
}
