/*
 * Keeps the accounts in memory, together with the bearer tokens that stand for them. The list and
 * the token map hold the same account objects, so a change to an account shows at once through its
 * existing tokens. Creating an account doesn't sign it in: a token has to be issued separately,
 * and holds until it is signed out or all are revoked.
 */
import { randomUUID } from 'node:crypto'
import type { ServiceRequest } from '../loopback-service'
import { cloudRefusal } from './cloud-desk'

export interface Account {
  id: string
  username: string
  password: string
  email?: string
  phoneNumber?: string
  displayName?: string
  avatar?: { bytes: Uint8Array; type: string; name: string }
  avatarVersion: number
  createdAt: string
}

export type NewAccount = Pick<Account, 'username' | 'password' | 'email' | 'phoneNumber' | 'displayName'>

export class Accounts {
  readonly all: Account[] = []
  readonly #tokens = new Map<string, Account>()
  readonly #onCreate: (account: Account) => void

  constructor(onCreate: (account: Account) => void) {
    this.#onCreate = onCreate
  }

  create(fields: NewAccount): Account {
    // Throws before anything is stored, so a refused account leaves no entry and the callback
    // doesn't run.
    this.requireFree(fields)
    // Ids count up from "user-1" and stay unique only as long as nothing is removed from `all`.
    const account = { ...fields, id: `user-${this.all.length + 1}`, avatarVersion: 0, createdAt: new Date().toISOString() }
    this.all.push(account)
    // Runs once the account is in the list, so the callback can already look it up.
    this.#onCreate(account)
    return account
  }

  find(field: 'username' | 'email' | 'phoneNumber', value: string | undefined): Account | undefined {
    // An absent or empty value matches nobody, which lets requireFree be called with just some of
    // the fields. Case is ignored for all three.
    return value ? this.all.find((account) => account[field]?.toLowerCase() === value.toLowerCase()) : undefined
  }

  requireFree({ username, email, phoneNumber }: Partial<NewAccount>): void {
    if (this.find('username', username)) throw cloudRefusal(409, 'USERNAME_ALREADY_IN_USE', 'The username is taken.')
    if (this.find('email', email)) throw cloudRefusal(409, 'EMAIL_ALREADY_IN_USE', 'The email address is taken.')
    if (this.find('phoneNumber', phoneNumber)) throw cloudRefusal(409, 'PHONE_NUMBER_ALREADY_IN_USE', 'The phone number is taken.')
  }

  issueToken(account: Account): string {
    const token = `token-${randomUUID()}`
    this.#tokens.set(token, account)
    return token
  }

  /** Whose token the request carries. Refuses it with 401 when there is none that holds. */
  of(request: ServiceRequest): Account {
    const token = tokenOf(request)
    if (!token) throw cloudRefusal(401, 'TOKEN_MISSING', 'The request carries no token.')
    const account = this.#tokens.get(token)
    if (!account) throw cloudRefusal(401, 'TOKEN_INVALID', 'The token is not valid.')
    return account
  }

  signOut(request: ServiceRequest): void {
    this.#tokens.delete(tokenOf(request))
  }

  /** As if every session had run out. */
  revokeTokens(): void {
    this.#tokens.clear()
  }
}

/**
 * A missing header or another scheme gives an empty string, which `of` reports as a missing token.
 */
const tokenOf = ({ headers }: ServiceRequest) => /^Bearer (.+)$/.exec(headers.authorization ?? '')?.[1] ?? ''
