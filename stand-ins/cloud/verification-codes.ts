import { randomInt, randomUUID } from 'node:crypto'
import type { JsonRecord } from '#schema/record-reading'
import type { ServiceAnswer } from '../loopback-service'
import { cloudRefusal } from './cloud-desk'

type Channel = 'EMAIL' | 'SMS'

interface SentCode {
  id: string
  purpose: string
  to: string
  code: string
  expiresAt: number
}

const VALID_SECONDS = 300

/** No message leaves the machine: the answer itself names the code, as a development service does. */
export class VerificationCodes {
  readonly sent: SentCode[] = []

  send(purpose: string, to: string): ServiceAnswer {
    const code = String(randomInt(100_000, 1_000_000))
    const id = randomUUID()
    this.sent.push({ id, purpose, to, code, expiresAt: Date.now() + VALID_SECONDS * 1000 })
    return { json: { challenge_id: id, expires_in_seconds: VALID_SECONDS, retry_after_seconds: 60, local_test_code: code } }
  }

  /** Refuses a body whose code isn't the last one that was sent there for this purpose. A code serves once. */
  redeem(channel: Channel, purpose: string, to: string, { challenge_id, verification_code }: JsonRecord): void {
    const refuse = (why: string) => cloudRefusal(400, `${channel}_CODE_${why}`, 'The code is not accepted.')
    const sent = this.sent.find(({ id }) => id === challenge_id)
    if (!sent || sent.expiresAt <= Date.now()) throw refuse('EXPIRED')
    if (sent.purpose !== purpose || sent.to !== to) throw refuse('CONTEXT_MISMATCH')
    if (sent !== this.sent.findLast((other) => other.purpose === purpose && other.to === to)) throw refuse('SUPERSEDED')
    if (sent.code !== verification_code) throw refuse('INVALID')
    sent.expiresAt = 0
  }
}
