import { toText } from '../record-reading'

declare const URL: new (address: string) => { protocol: string; hostname: string }

const THIS_MACHINE = /^(?:localhost|.*\.localhost|127\.[\d.]+|0\.0\.0\.0|\[::1?\]|\[::ffff:7f.*\])\.?$/

/** The address, if a generator elsewhere can fetch it. */
export function readPublicMediaUrl(value: unknown): string | undefined {
  try {
    const { protocol, hostname } = new URL(toText(value))
    return /^https?:$/.test(protocol) && !THIS_MACHINE.test(hostname) ? toText(value) : undefined
  } catch {
    return undefined
  }
}
