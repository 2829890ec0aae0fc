/*
 * Answers the account part of the cloud's interface: signing in and out, registering, resetting a
 * password and changing the profile of the signed-in user. Both route builders work on the same
 * accounts and verification codes, so a code sent for a purpose and an address is redeemed by a
 * second route under the same pair. Handlers read most required input through the helpers at the
 * end, which bring addresses and numbers into one form and throw a refusal for malformed values.
 * Answers that carry a user are shaped in one place, and a sign-in adds a fresh token to them.
 */
import { randomUUID } from 'node:crypto'
import { readString } from '#schema/record-reading'
import type { Route, ServiceAnswer, ServiceRequest } from '../loopback-service'
import type { Account, NewAccount } from './accounts'
import { type CloudDesk, cloudRefusal } from './cloud-desk'
import type { VerificationCodes } from './verification-codes'

/** The step of a route is its path behind "/v1/", such as "auth/login". */
const route = (method: string, step: string, answer: Route['answer']): Route => ({ method, path: `/v1/${step}`, step, answer })

/**
 * These routes work without a token, except auth/me, which refuses a request that has none. A
 * logout without a token deletes nothing and still answers 204.
 */
export function signInRoutes({ accounts }: CloudDesk, codes: VerificationCodes): Route[] {
  // The token travels in the response's authorization header, not in the JSON. Each call issues
  // another one, so earlier sessions of the same account go on.
  const signedIn = (request: ServiceRequest, account: Account): ServiceAnswer => ({
    ...userAnswer(request, account),
    headers: { authorization: `Bearer ${accounts.issueToken(account)}` },
  })
  // The contact is spread last and comes from the calling route, already normalised and verified.
  // Plain auth/register passes an empty object, so an email or phone number in its body is not
  // stored.
  const register = (request: ServiceRequest, contact: Partial<NewAccount>) => {
    const displayName = readString(request.json, 'display_name')
    const fields = { username: field(request, 'username'), password: newPassword(request, 'password'), displayName, ...contact }
    return signedIn(request, accounts.create(fields))
  }

  return [
    route('POST', 'auth/login', (request) => {
      const { json } = request
      const named = [
        accounts.find('phoneNumber', readString(json, 'phone_number')),
        accounts.find('email', readString(json, 'email')),
        accounts.find('username', readString(json, 'username')),
      ]
      // The password is checked per candidate, so a username can still succeed when the phone
      // number in the same request found nobody. The one 401 below doesn't tell whether the
      // account or the password was wrong.
      const account = named.find((candidate) => candidate && candidate.password === json.password)
      if (!account) throw cloudRefusal(401, 'LOGIN_FAILED', 'The account or the password is wrong.')
      return signedIn(request, account)
    }),
    route('POST', 'auth/logout', (request) => {
      accounts.signOut(request)
      return { status: 204 }
    }),
    route('GET', 'auth/me', (request) => userAnswer(request, accounts.of(request))),
    route('POST', 'auth/register', (request) => register(request, {})),
    route('POST', 'auth/email-registration/code', (request) => {
      // Refuses a taken name or address before a code goes out. The check runs again inside
      // accounts.create, because either may be taken while the user waits for the code.
      accounts.requireFree({ username: field(request, 'username'), email: emailOf(request) })
      return codes.send('registration', emailOf(request))
    }),
    route('POST', 'auth/email-registration', (request) => {
      // Comes before redeem, so that a taken username is refused without the code having been
      // handed in.
      accounts.requireFree({ username: field(request, 'username') })
      codes.redeem('EMAIL', 'registration', emailOf(request), request.json)
      return register(request, { email: emailOf(request) })
    }),
    route('POST', 'auth/phone-registration/code', (request) => {
      accounts.requireFree({ phoneNumber: phoneOf(request) })
      return codes.send('registration', phoneOf(request))
    }),
    route('POST', 'auth/phone-registration', (request) => {
      // The return value is ignored here and in the other routes, so only a throw from redeem
      // keeps the lines after it from running.
      codes.redeem('SMS', 'registration', phoneOf(request), request.json)
      return register(request, { phoneNumber: phoneOf(request) })
    }),
    route('POST', 'auth/phone-login/code', (request) => codes.send('login', phoneOf(request))),
    route('POST', 'auth/phone-login', (request) => {
      codes.redeem('SMS', 'login', phoneOf(request), request.json)
      const phoneNumber = phoneOf(request)
      const account = accounts.find('phoneNumber', phoneNumber)
      // A verified number without an account gets one on the spot. Its username is the number, and
      // its password is a random UUID that no answer contains, so the owner comes back by phone
      // code.
      return signedIn(request, account ?? accounts.create({ username: phoneNumber, password: randomUUID(), phoneNumber }))
    }),
    route('POST', 'auth/password-reset/code', (request) => codes.send('recovery', emailOf(request))),
    route('POST', 'auth/password-reset', (request) => {
      codes.redeem('EMAIL', 'recovery', emailOf(request), request.json)
      const account = accounts.find('email', emailOf(request))
      // An address that belongs to no account changes nothing and leaves account_id undefined
      // instead of causing a refusal.
      if (account) account.password = newPassword(request, 'new_password')
      return { json: { account_id: account?.id } }
    }),
  ]
}

export function profileRoutes({ accounts }: CloudDesk, codes: VerificationCodes): Route[] {
  // Wraps a change to the signed-in account. The token is resolved first, so a request without a
  // valid one never reaches `apply`. Awaiting lets the avatar upload finish before the user is
  // described, and the result of `apply` is dropped, which is why plain assignments can serve as
  // handlers.
  const change = (method: string, step: string, apply: (account: Account, request: ServiceRequest) => unknown) =>
    route(method, step, async (request) => {
      const account = accounts.of(request)
      await apply(account, request)
      return userAnswer(request, account)
    })
  // A password change is confirmed through the address stored in the account, not one named in the
  // request. Sending and redeeming both go through here, so they use the same address.
  const boundEmail = ({ email }: Account) => {
    if (!email) throw cloudRefusal(400, 'EMAIL_VERIFICATION_REQUIRED', 'The account has no email address.')
    return email
  }

  return [
    change('PATCH', 'users/me', (account, { json }) => (account.displayName = readString(json, 'display_name'))),
    route('POST', 'users/me/email/code', (request) => {
      // Binding only fills an empty place: an account that has an address is refused here, before
      // it is checked whether the new one is free.
      if (accounts.of(request).email) throw cloudRefusal(409, 'EMAIL_ALREADY_BOUND', 'The account has an email address.')
      accounts.requireFree({ email: emailOf(request) })
      return codes.send('binding', emailOf(request))
    }),
    change('POST', 'users/me/email', (account, request) => {
      codes.redeem('EMAIL', 'binding', emailOf(request), request.json)
      account.email = emailOf(request)
    }),
    route('POST', 'users/me/phone/code', (request) => {
      if (accounts.of(request).phoneNumber) throw cloudRefusal(409, 'PHONE_NUMBER_ALREADY_BOUND', 'The account has a phone number.')
      accounts.requireFree({ phoneNumber: phoneOf(request) })
      return codes.send('binding', phoneOf(request))
    }),
    change('POST', 'users/me/phone', (account, request) => {
      codes.redeem('SMS', 'binding', phoneOf(request), request.json)
      account.phoneNumber = phoneOf(request)
    }),
    route('POST', 'users/me/password/code', (request) => codes.send('password', boundEmail(accounts.of(request)))),
    change('POST', 'users/me/password', (account, request) => {
      codes.redeem('EMAIL', 'password', boundEmail(account), request.json)
      account.password = newPassword(request, 'new_password')
    }),
    change('POST', 'users/me/avatar', async (account, { body, headers }) => {
      // Wrapping the raw bytes in a Response borrows the platform's form parser. The original
      // content type has to come along, since it holds the boundary that separates the parts.
      const form = await new Response(new Uint8Array(body), { headers: { 'content-type': headers['content-type'] ?? '' } }).formData()
      const file = form.get('avatar')
      if (!(file instanceof File)) throw invalid('avatar')
      account.avatar = { bytes: await file.bytes(), type: file.type, name: file.name }
      // The version is part of avatar_url, so a new picture gets a new address, such as ?version=2
      // after ?version=1. Deleting the picture leaves the counter alone, so a later upload doesn't
      // reuse an earlier address.
      account.avatarVersion++
    }),
    change('DELETE', 'users/me/avatar', (account) => (account.avatar = undefined)),
    {
      method: 'GET',
      path: /^\/avatars\/(?<id>[^/]+)$/,
      step: 'avatar',
      // Needs no token, so the address works as a plain image source. An unknown id and an account
      // without a picture both give 404.
      answer({ params }) {
        const avatar = accounts.all.find(({ id }) => id === params.id)?.avatar
        return avatar ? { body: avatar.bytes, headers: { 'content-type': avatar.type } } : { status: 404 }
      },
    },
  ]
}

function userAnswer({ url }: ServiceRequest, account: Account): ServiceAnswer {
  // Absent values are sent as null instead of being left out. The mask replaces the four
  // characters before the last four, so "+1234567890" becomes "+12****7890".
  const user = {
    id: account.id,
    username: account.username,
    email: account.email ?? null,
    phone_number_masked: account.phoneNumber?.replace(/.{4}(?=.{4}$)/, '****') ?? null,
    phone_bound: account.phoneNumber !== undefined,
    display_name: account.displayName ?? null,
    avatar_url: account.avatar ? `${url.origin}/avatars/${account.id}?version=${account.avatarVersion}` : null,
    avatar_version: account.avatarVersion,
    created_at: account.createdAt,
    updated_at: account.createdAt,
  }
  return { json: { user } }
}

const invalid = (name: string) => cloudRefusal(422, 'VALIDATION_ERROR', `The field ${name} is not valid.`)

/**
 * An empty string counts as missing, and a value of another type, such as a number, is refused
 * with the same 422.
 */
function field({ json }: ServiceRequest, name: string): string {
  const value = json[name]
  if (typeof value !== 'string' || value === '') throw invalid(name)
  return value
}

function newPassword(request: ServiceRequest, name: string): string {
  // Seven characters are refused and eight pass. The error names the field that was asked for,
  // "password" or "new_password".
  if (field(request, name).length < 8) throw invalid(name)
  return field(request, name)
}

function emailOf(request: ServiceRequest): string {
  const email = field(request, 'email').toLowerCase()
  if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email)) throw cloudRefusal(400, 'EMAIL_ADDRESS_INVALID', 'This is no email address.')
  return email
}

function phoneOf(request: ServiceRequest): string {
  // Spaces, brackets and hyphens go before the check, so "+1 (234) 567-8901" becomes
  // "+12345678901", whose 11 digits lie within the allowed 7 to 15. A leading plus is optional and
  // stays part of the number.
  const number = field(request, 'phone_number').replace(/[\s()-]/g, '')
  if (!/^\+?\d{7,15}$/.test(number)) throw cloudRefusal(400, 'PHONE_NUMBER_INVALID', 'This is no phone number.')
  return number
}
