/*
 * Holds the login form's state as pure functions that return a new state. The remembered accounts
 * arrive separately from the draft, and withRememberedLogins merges them, preselecting one only if
 * nothing was edited. From then on the selection and the identifier must name the same account,
 * which updateLoginDraft keeps true.
 */
import type { LoginInput, RememberedLogins } from '#bridge/auth'
import { normalizeIdentifier } from '../verification/verification-rules'

export type RememberedAccount = RememberedLogins['accounts'][number]
export type LoginField = 'identifier' | 'password'

export interface LoginState {
  draft: LoginInput
  touched: Partial<Record<LoginField, boolean>>
  accounts: RememberedAccount[]
  /** Null until it is known. */
  secureStorageAvailable: boolean | null
  selected: RememberedAccount | null
  /** Since the dialog opened. What the user has done wins over the list that arrives later. */
  isEdited: boolean
}

export const EMPTY_LOGIN: LoginState = {
  draft: { identifier: '', password: '', rememberCredentials: false },
  touched: {},
  accounts: [],
  secureStorageAvailable: null,
  selected: null,
  isEdited: false,
}

function preferredRememberedLoginAccount(accounts: RememberedAccount[], identifier: string): RememberedAccount | undefined {
  // A blank identifier takes the first account, or undefined if the list is empty; otherwise only
  // a match will do.
  return identifier.trim() === '' ? accounts[0] : accounts.find((account) => isNamed(account, identifier))
}

/** The main process has this account's password; the page never sees it. Typing one takes its place. */
export function accountWithStoredPassword({ selected, draft }: LoginState): RememberedAccount | null {
  return draft.password === '' ? selected : null
}

export function withRememberedLogins(state: LoginState, logins: RememberedLogins): LoginState {
  const listed = { ...state, ...logins }
  // The new list is still taken in, but the draft and the selection stay as they are.
  if (state.isEdited) return listed
  const preferred = preferredRememberedLoginAccount(logins.accounts, state.draft.identifier)
  if (preferred) return selectRememberedAccount(listed, preferred)
  return { ...listed, selected: null, draft: { ...state.draft, password: '', rememberCredentials: false } }
}

export function selectRememberedAccount(state: LoginState, selected: RememberedAccount): LoginState {
  // The empty password is what makes accountWithStoredPassword return this account.
  const draft = { identifier: selected.identifier, password: '', rememberCredentials: true }
  return { ...state, selected, draft, touched: {}, isEdited: true }
}

export function updateLoginDraft(state: LoginState, patch: Partial<LoginInput>): LoginState {
  const draft = { ...state.draft, ...patch }
  // Compared in normalized form, so an edit that doesn't change the normalized name keeps the
  // selection.
  if (!state.selected || isNamed(state.selected, draft.identifier)) return { ...state, draft, isEdited: true }
  // The identifier now names someone else, so a password typed for the earlier account is dropped
  // with the selection.
  return { ...state, draft: { ...draft, password: '' }, selected: null, isEdited: true }
}

export function closeLogin(state: LoginState): LoginState {
  // The identifier and the selection survive closing. Resetting isEdited lets the next list
  // preselect an account again.
  return { ...state, draft: { ...state.draft, password: '' }, touched: {}, secureStorageAvailable: null, isEdited: false }
}

const isNamed = (account: RememberedAccount, identifier: string) =>
  normalizeIdentifier(account.identifier) === normalizeIdentifier(identifier)
