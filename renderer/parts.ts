/*
 * Fills the places of the shell with this build's components. Those wrapped in `lazy` are fetched
 * when first rendered and suspend until then, so they need a `Suspense` above them; the others
 * load together with this module. `lazy` expects a default export, which is why each import is
 * turned into an object with the named export as `default`.
 */
import { lazy } from 'react'
import { CreditRechargeHost, SignInDialog } from './account-screens'
import { ConversationUpgrade } from './assistant/dock/conversation-upgrade'
import { GlobalGenerationQuickAccess } from './generation-controls'
import type { InterfaceParts } from './library/interface-parts'
import { DesktopUpdateDetails } from './settings/updates/desktop-update-details'
import { DesktopUpdateProvider } from './settings/updates/desktop-update-provider'

/** The views, dialogs and widgets of this build that the shell has a place for. Big ones come in with `lazy`. */
export const parts: InterfaceParts = {
  Project: lazy(async () => ({ default: (await import('./project-page/canvas-workbench')).CanvasWorkbench })),
  World: lazy(async () => ({ default: (await import('./world-library')).WorldWorkspace })),
  GenerationQuickAccess: GlobalGenerationQuickAccess,
  Settings: lazy(async () => ({ default: (await import('./settings/settings-page')).SettingsPage })),
  Profile: lazy(async () => ({ default: (await import('./account-screens/profile/account-profile')).AccountProfile })),
  SignInDialog,
  CreditRechargeHost,
  DesktopUpdateProvider,
  DesktopUpdateDetails,
  ConversationUpgrade,
  // A plain call rather than a component: the module is imported when this is called, and a failed
  // import rejects the promise that the caller holds.
  saveOpenCanvases: async () => (await import('./canvas-document')).prepareRendererForDesktopUpdate(),
}
