/*
 * Combines a text input with a popover that lists the remembered accounts. Focus normally stays in
 * the input, so the user can type on while the list is open; the arrow keys move it through the
 * list. Choosing an account hands it to the login state, returns focus to the input and closes the
 * list.
 */
import { type KeyboardEvent, useRef, useState } from 'react'
import { Button, Field, Input } from '../../foundation/controls'
import { Popover, PopoverAnchor, PopoverContent } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import type { Login } from './use-login'

/**
 * A fixed length, so it tells nothing about the length of the stored password.
 */
export const PASSWORD_MASK = '••••••••'

/** Who signs in, with the remembered accounts to choose from. */
export function IdentifierField({ login }: { login: Login }) {
  const { t } = useI18n()
  const [isPicking, setIsPicking] = useState(false)
  const input = useRef<HTMLInputElement>(null)
  const list = useRef<HTMLDivElement>(null)

  function moveFocus(event: KeyboardEvent) {
    // Undefined for any other key, which then keeps its usual effect.
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (!step) return
    event.preventDefault()
    setIsPicking(true)
    // The input and the account buttons form one ring. If the list isn't rendered yet, the input
    // is the only stop, so the first arrow key just opens the list.
    const stops = [input.current, ...(list.current?.querySelectorAll('button') ?? [])]
    // With two accounts there are three stops. Down from the last gives 3 % 3 = 0, the input; up
    // from the input gives -1, which at() reads as the last account.
    stops.at((stops.findIndex((stop) => stop === event.target) + step) % stops.length)?.focus()
  }

  // The popover needs accounts as well as isPicking, so an empty list never opens. Its automatic
  // focus is prevented on opening and closing, and a press on the input doesn't count as outside;
  // otherwise the list would take focus from the typing or close under it.
  return (
    <Field label={t('auth.login.identifier')} error={login.errorOf('identifier')}>
      <Popover open={isPicking && login.accounts.length > 0} onOpenChange={setIsPicking}>
        <PopoverAnchor asChild>
          <Input
            ref={input}
            autoFocus
            autoComplete="username"
            spellCheck={false}
            placeholder={t('auth.login.identifierPlaceholder')}
            value={login.draft.identifier}
            // Not at the focus that the opening dialog gives: the list would cover a form that is ready to be sent.
            onFocus={({ relatedTarget, currentTarget }) => currentTarget.form?.contains(relatedTarget) && setIsPicking(true)}
            onClick={() => setIsPicking(true)}
            onKeyDown={moveFocus}
            onBlur={() => login.leave('identifier')}
            onChange={({ target }) => {
              login.edit({ identifier: target.value })
              setIsPicking(true)
            }}
          />
        </PopoverAnchor>
        <PopoverContent
          ref={list}
          role="listbox"
          aria-label={t('auth.login.savedAccounts')}
          align="start"
          sideOffset={4}
          className="grid max-h-48 w-(--radix-popover-trigger-width) overflow-y-auto p-1"
          onKeyDown={moveFocus}
          onOpenAutoFocus={(event) => event.preventDefault()}
          onCloseAutoFocus={(event) => event.preventDefault()}
          onInteractOutside={(event) => event.target === input.current && event.preventDefault()}
        >
          {login.accounts.map((account) => (
            <Button
              key={account.accountId}
              type="button"
              role="option"
              variant="ghost"
              aria-selected={account.accountId === login.selected?.accountId}
              className="justify-between aria-selected:bg-card4 aria-selected:text-accent"
              onClick={() => {
                login.select(account)
                input.current?.focus()
                // Comes last so that it wins over the input's focus handler, which may ask to open
                // the list in the same batch of updates.
                setIsPicking(false)
              }}
            >
              <span className="truncate">{account.identifier}</span>
              <span aria-hidden className="text-fg-muted">
                {PASSWORD_MASK}
              </span>
            </Button>
          ))}
        </PopoverContent>
      </Popover>
    </Field>
  )
}
