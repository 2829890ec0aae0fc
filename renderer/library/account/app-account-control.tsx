/*
 * Draws the account button with its hover menu and owns the sign-out dialog that the menu opens.
 * Two independent facts shape it: whether there is a user, and whether a cloud service is set up.
 * The user decides between avatar and plain icon, and between signing out and onOpen in the menu;
 * the cloud decides about the status dot and the wording.
 */
import { CircleUserRound, CloudOff, LogIn, LogOut } from 'lucide-react'
import { useState } from 'react'
import type { AccountUser } from '#bridge/auth'
import { Button, StatusDot } from '../../foundation/controls'
import { ActionMenu, ActionMenuContent, ActionMenuItem, ActionMenuTrigger, DropdownMenuLabel } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { useBackendStatusQuery } from '../cloud/backend-status'
import { AccountAvatar } from './account-avatar'
import { AccountLogoutDialog } from './account-logout-dialog'
import { useCloudConfigured } from './use-cloud-configured'

/**
 * onOpen is reached by a click, by Enter or Space on the button, and by the menu item shown while
 * user is null.
 */
export interface AppAccountControlProps {
  user: AccountUser | null
  /** The profile is on screen. */
  active: boolean
  /** Opens the profile, or asks somebody who isn't signed in to do so. */
  onOpen: () => void
}

/** Who is signed in, and whether the cloud answers. */
export function AppAccountControl({ user, active, onOpen }: AppAccountControlProps) {
  const { t } = useI18n()
  // Until the query has data the state counts as checking, which also picks the text
  // backend.status.checking.
  const cloudState = useBackendStatusQuery().data?.state ?? 'checking'
  // True while the answer is still unknown, so the dot shows from the start and goes only after a
  // clear no.
  const hasCloud = useCloudConfigured()
  // Kept outside the menu, next to which the dialog is rendered, so the dialog doesn't hang on the
  // menu staying open.
  const [logoutOpen, setLogoutOpen] = useState(false)
  return (
    <>
      <ActionMenu openOn="hover">
        <ActionMenuTrigger asChild>
          <Button
            type="button"
            variant="none"
            aria-label={t('appShell.navigation.profile')}
            aria-current={active ? 'page' : undefined}
            data-plain={user ? '' : undefined}
            className="rail-button"
            onClick={onOpen}
            onKeyDown={(event) => {
              // The menu's own trigger takes these two keys for itself. It still opens with the arrow down.
              if (event.key !== 'Enter' && event.key !== ' ') return
              // Also keeps the browser from turning Enter into a click, which would call onOpen a
              // second time.
              event.preventDefault()
              onOpen()
            }}
          >
            {user ? <AccountAvatar user={user} /> : <CircleUserRound size={20} />}
            {hasCloud && <StatusDot status={cloudState} className="rail-status" />}
          </Button>
        </ActionMenuTrigger>
        <ActionMenuContent
          side="right"
          align="end"
          sideOffset={12}
          aria-labelledby={undefined}
          aria-label={`${t('appShell.navigation.profile')} · ${t(hasCloud ? `backend.status.${cloudState}` : 'auth.noCloud.badge')}`}
        >
          {hasCloud && <DropdownMenuLabel aria-hidden>{t(`backend.status.${cloudState}`)}</DropdownMenuLabel>}
          {user ? (
            <ActionMenuItem destructive onSelect={() => setLogoutOpen(true)}>
              <LogOut size={16} />
              {t('account.logout')}
            </ActionMenuItem>
          ) : (
            <ActionMenuItem onSelect={onOpen}>
              {hasCloud ? <LogIn size={16} /> : <CloudOff size={16} />}
              {t(hasCloud ? 'auth.login.submit' : 'auth.noCloud.title')}
            </ActionMenuItem>
          )}
        </ActionMenuContent>
      </ActionMenu>
      <AccountLogoutDialog open={logoutOpen} onOpenChange={setLogoutOpen} />
    </>
  )
}
