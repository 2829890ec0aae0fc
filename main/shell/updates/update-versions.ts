/** A release's version: three numbers without leading zeros. */
export const RELEASE_VERSION = /^(0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*)$/

/** 1 when the first is higher, -1 when the second is, else 0. Each part counts by its leading digits. */
export function compareDesktopUpdateVersions(first: string, second: string): 1 | 0 | -1 {
  const [left, right] = [toNumbers(first), toNumbers(second)]
  for (let index = 0; index < Math.max(left.length, right.length); index++) {
    const difference = (left[index] || 0) - (right[index] || 0)
    if (difference !== 0) return difference > 0 ? 1 : -1
  }
  return 0
}

/** The version is a system's, such as "10.0.22631" or "6.1.55-75.123.amzn2023.x86_64". */
export function isVersionAtLeast(version: string, minimum: string): boolean {
  // What follows a kernel's number may hold dots too.
  const number = /^\d+(\.\d+)*/.exec(version)?.[0]
  return number !== undefined && !toNumbers(minimum).some(Number.isNaN) && compareDesktopUpdateVersions(number, minimum) >= 0
}

function toNumbers(version: string): number[] {
  return version.split('.').map((part) => Number.parseInt(part, 10))
}
