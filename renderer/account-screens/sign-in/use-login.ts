/*
 * Drives the password form: it loads the remembered logins when the dialog opens, keeps the draft
 * and the chosen account in one state, and signs in with either a stored or a typed password. The
 * changes go through functional updates, so an answer that arrives late is applied to the newest
 * state and not to the one it was asked from. Whether a request runs and how it failed is kept
 * apart, in useFormRequest.
 */
import { useEffect, useState } from 'react'
import type { LoginInput, RememberedLogins } from '#bridge/auth'
import { readTechnicalErrorCode } from '../../foundation/errors'
import { useI18n } from '../../foundation/texts/i18n'
import { useAuth } from '../../library/account/account-context'
import { useFormRequest } from '../use-form-request'
import { fieldError, loginIdentifierError, passwordError } from './field-rules'
import {
  accountWithStoredPassword,
  closeLogin,
  EMPTY_LOGIN,
  type LoginField,
  type RememberedAccount,
  selectRememberedAccount,
  updateLoginDraft,
  withRememberedLogins,
} from './login-state'

export type Login = ReturnType<typeof useLogin>

/**
 * Stands in when loading fails, so the form still works by typing.
 */
const NOTHING_REMEMBERED: RememberedLogins = { accounts: [], secureStorageAvailable: false }

/** The password form. It outlives each opening of the dialog, but its password doesn't. */
export function useLogin() {
  const { t } = useI18n()
  const { dialogOpen, getRememberedLogin, forgetRememberedLogin, login, loginWithRememberedAccount } = useAuth()
  const [state, setState] = useState(EMPTY_LOGIN)
  const request = useFormRequest('Authentication request failed.', 'common.errors.authenticationFailed')
  const { draft, touched, selected } = state
  const stored = accountWithStoredPassword(state)
  // A stored password takes the place of a typed one, so the empty field is no problem then.
  const problems = { identifier: loginIdentifierError(draft.identifier), password: stored ? null : passwordError(draft.password) }

  useEffect(() => {
    if (!dialogOpen) return
    // Keeps an answer that comes after closing from refilling the closed form. A changed
    // getRememberedLogin also runs the cleanup, so it must stay the same function while the dialog
    // is open.
    let isOpen = true
    void getRememberedLogin()
      .catch((failure) => {
        console.warn('Remembered login could not be loaded.', failure)
        return NOTHING_REMEMBERED
      })
      .then((logins) => isOpen && setState((current) => withRememberedLogins(current, logins)))
    return () => {
      isOpen = false
      setState(closeLogin)
    }
  }, [dialogOpen, getRememberedLogin])

  function edit(patch: Partial<LoginInput>) {
    setState((current) => updateLoginDraft(current, patch))
    request.setError(null)
  }

  async function setRemember(rememberCredentials: boolean) {
    try {
      // Only unticking the box with an account selected removes anything. The removal is awaited
      // first: if it fails, the box stays ticked and the message appears.
      const rest = selected && !rememberCredentials && (await forgetRememberedLogin(selected.accountId))
      if (rest) setState((current) => ({ ...current, ...rest, selected: null }))
      edit({ rememberCredentials })
    } catch (failure) {
      console.error('Remembered login could not be removed.', failure)
      request.setError(t('auth.login.forgetFailed'))
    }
  }

  function explain(message: string, failure: unknown) {
    const code = readTechnicalErrorCode(failure)
    if (code === 'LOGIN_FAILED') return t('auth.login.refused')
    if (code !== 'REMEMBERED_LOGIN_MISSING') return message
    // The account tried is dropped, so the user has to type the password. The comparison is by
    // reference, so stored must be the very object in the list.
    setState((current) => ({ ...current, selected: null, accounts: current.accounts.filter((account) => account !== stored) }))
    return t('auth.login.loadFailed')
  }

  return {
    ...state,
    request,
    hasStoredPassword: stored !== null,
    edit,
    setRemember,
    errorOf: (field: LoginField) => fieldError(touched[field], problems[field], undefined, t),
    leave(field: LoginField) {
      // Passing through an empty field raises no complaint; submitting marks both fields.
      if (draft[field].trim()) setState((current) => ({ ...current, touched: { ...current.touched, [field]: true } }))
    },
    select(account: RememberedAccount) {
      setState((current) => selectRememberedAccount(current, account))
      request.setError(null)
    },
    submit: () => {
      setState((current) => ({ ...current, touched: { identifier: true, password: true } }))
      if (problems.identifier || problems.password) return
      // With a stored password only the account id is sent, not the draft.
      void request.run(() => (stored ? loginWithRememberedAccount(stored.accountId) : login(draft)), explain)
    },
  }
}
