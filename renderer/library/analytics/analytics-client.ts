import { sanitizeAnalyticsProperties } from './sanitize-analytics-properties'

const IDENTITY_KEY = 'tovan-studio-analytics-identity:v1'

interface Identity {
  /** The account, or a random id that stands for this installation. */
  id: string
  signedIn: boolean
}

interface Options {
  projectToken: string
  /** The service's address for events. */
  endpoint: string
  send?: typeof fetch
}

/** Tells the analytics service that something happened: the event's name, its clean properties and a time, nothing of the page. */
export class AnalyticsClient {
  readonly #options: Options
  #identity: Identity

  constructor(options: Options) {
    this.#options = options
    this.#identity = readIdentity() ?? newIdentity()
    keepIdentity(this.#identity)
  }

  capture(event: string, properties: Readonly<Record<string, unknown>>): void {
    this.#send(event, sanitizeAnalyticsProperties(properties))
  }

  /** Null after a sign-out. Only then a new person begins, not at every start without an account. */
  identify(userId: string | null): void {
    const before = this.#identity
    if (userId ? before.id === userId : !before.signedIn) return
    this.#identity = userId ? { id: userId, signedIn: true } : newIdentity()
    keepIdentity(this.#identity)
    if (userId) this.#send('$identify', before.signedIn ? {} : { $anon_distinct_id: before.id })
  }

  #send(event: string, properties: Record<string, unknown>): void {
    const { projectToken, endpoint, send = fetch } = this.#options
    const { id, signedIn } = this.#identity
    const body = {
      api_key: projectToken,
      event,
      distinct_id: id,
      timestamp: new Date().toISOString(),
      // Nobody gets a profile who hasn't signed in.
      properties: { ...properties, $process_person_profile: signedIn },
    }
    const request: RequestInit = { method: 'POST', credentials: 'omit', referrerPolicy: 'no-referrer', keepalive: true }
    // As plain text the browser sends it without asking the service first. An event that gets lost is no loss to the user.
    send(endpoint, { ...request, body: JSON.stringify(body) }).catch(() => {})
  }
}

const newIdentity = (): Identity => ({ id: crypto.randomUUID(), signedIn: false })

function readIdentity(): Identity | null {
  try {
    const stored = JSON.parse(localStorage.getItem(IDENTITY_KEY) ?? 'null') as Partial<Identity> | null
    return typeof stored?.id === 'string' && stored.id ? { id: stored.id, signedIn: stored.signedIn === true } : null
  } catch {
    return null
  }
}

function keepIdentity(identity: Identity): void {
  try {
    localStorage.setItem(IDENTITY_KEY, JSON.stringify(identity))
  } catch {
    // It then holds until the page ends.
  }
}
