/*
 * Frames the current view with the app's rail: destinations at the top, and running work,
 * settings, language and account at the bottom. It keeps no state of its own. The parent passes in
 * the open section, which decides the button that is marked as current, and each press goes back
 * to the parent through one of the callbacks, so the mark moves once the parent hands down another
 * section. The view itself comes in as children and is drawn after both panels in the same
 * positioned box.
 */
import { FolderOpen, Globe, Settings } from 'lucide-react'
import type { ReactNode } from 'react'
import type { AccountUser } from '#bridge/auth'
import { Button } from '../../foundation/controls'
import { LogoMark } from '../../foundation/logo-mark'
import { WithTooltip } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { AppAccountControl } from '../../library/account/app-account-control'
import { DesktopUpdateIndicator } from '../../library/desktop-update/desktop-update-indicator'
import { useInterfaceParts } from '../../library/interface-parts'
import { RecycleBinIcon } from '../recycle-bin/recycle-bin-icon'
import { AppLanguageSelect } from './app-language-select'
import { AppRailButton, AppRailDivider, AppRailPanel } from './app-rail'
import { CreditBalanceIndicator } from './credit-balance-indicator'
import { FilmExportIndicators } from './film-export-indicators'

/**
 * The places the rail can mark as current. 'project', a single opened project, has no button of
 * its own and lights the Projects button; 'profile' is marked on the account control at the
 * bottom.
 */
export type ShellSection = 'home' | 'projects' | 'project' | 'worlds' | 'profile' | 'settings' | 'trash'

export interface DesktopAppShellProps {
  section: ShellSection
  /**
   * Null without an account at hand: the credit balance is then left out, as it needs the user's
   * id, while the account control stays and is handed the null.
   */
  user: AccountUser | null
  onOpenHome: () => void
  onOpenProjects: () => void
  /**
   * Called with the id of the project a running export belongs to when its indicator in the rail
   * is pressed.
   */
  onOpenProject: (projectId: string) => void
  onOpenWorlds: () => void
  onOpenTrash: () => void
  onOpenSettings: () => void
  onOpenProfile: () => void
  /** The view, which keeps its essential controls clear of the rail. */
  children: ReactNode
}

export function DesktopAppShell({ section, user, children, ...props }: DesktopAppShellProps) {
  const { t } = useI18n()
  // The quick access to generation is taken from the interface parts in context instead of being
  // imported, so whoever provides those parts decides what is drawn there.
  const { GenerationQuickAccess } = useInterfaceParts()
  // Used twice, as the tooltip and as the accessible name, since the button shows nothing but the
  // logo.
  const home = t('appShell.navigation.home')
  return (
    <div className="relative isolate h-full">
      <AppRailPanel position="top">
        <WithTooltip tooltip={home} side="right">
          <Button
            type="button"
            variant="none"
            aria-label={home}
            aria-current={section === 'home' ? 'page' : undefined}
            data-plain=""
            className="rail-button"
            onClick={props.onOpenHome}
          >
            <span className="rail-mark">
              <LogoMark size={40} />
            </span>
          </Button>
        </WithTooltip>
        <AppRailDivider />
        <nav aria-label={t('appShell.navigation.label')} className="grid gap-1">
          <AppRailButton
            icon={FolderOpen}
            label={t('appShell.navigation.projects')}
            active={section === 'projects' || section === 'project'}
            onClick={props.onOpenProjects}
          />
          <AppRailButton icon={Globe} label={t('appShell.navigation.worlds')} active={section === 'worlds'} onClick={props.onOpenWorlds} />
          <AppRailButton
            icon={RecycleBinIcon}
            label={t('appShell.navigation.trash')}
            active={section === 'trash'}
            onClick={props.onOpenTrash}
          />
        </nav>
      </AppRailPanel>
      <AppRailPanel position="bottom">
        <FilmExportIndicators onOpenProject={props.onOpenProject} />
        <DesktopUpdateIndicator />

        <AppRailButton
          icon={Settings}
          label={t('appShell.navigation.settings')}
          active={section === 'settings'}
          onClick={props.onOpenSettings}
        />

        <GenerationQuickAccess />
        <AppLanguageSelect />

        <AppRailDivider />
        {user && <CreditBalanceIndicator userId={user.id} onOpenProfile={props.onOpenProfile} />}
        <AppAccountControl user={user} active={section === 'profile'} onOpen={props.onOpenProfile} />
      </AppRailPanel>
      {children}
    </div>
  )
}
