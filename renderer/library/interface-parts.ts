import { type ComponentType, createContext, type ReactNode, type Ref, useContext } from 'react'
import type { AccountUser } from '#bridge/auth'
import type { ByokCapability } from '#schema/generation/own-key-providers'
import type { LocalProject } from '#schema/records/project'

export interface ProjectViewProps {
  project: LocalProject
  /** The signed-in user's id, or "anonymous". */
  accountKey: string
  onBack: () => void
  /** Both reject when it fails. */
  onRename: (project: LocalProject, name: string) => Promise<unknown>
  onActiveWorldChange: (project: LocalProject, worldId: string | null) => Promise<unknown>
  /** The project was worked on. */
  onTouch: (projectId: string) => void
}

/** Takes a step that leads away from a view, and runs it unless the user prefers to stay with unsaved changes. */
export type LeaveGuard = (step: () => void) => void

export interface WorldViewProps {
  worldId: string
  leaveGuardRef?: Ref<LeaveGuard>
  onClose: () => void
  onCreateProject: (worldId: string) => void
}

export interface SettingsViewProps {
  /** Opens on the user's own keys, at this capability. */
  providersFor?: ByokCapability
  onBack: () => void
}

/** What the higher floors show inside the shell. */
export interface InterfaceParts {
  Project: ComponentType<ProjectViewProps>
  World: ComponentType<WorldViewProps>
  Settings: ComponentType<SettingsViewProps>
  Profile: ComponentType<{ user: AccountUser; onBack: () => void }>

  /** Open while the account context says so. */
  SignInDialog: ComponentType
  /** Answers `requestCreditRecharge`. */
  CreditRechargeHost: ComponentType
  /** Provides `DesktopUpdateContext`. */
  DesktopUpdateProvider: ComponentType<{ children: ReactNode }>
  /** What can be done about an update now. */
  DesktopUpdateDetails: ComponentType
  /** The rail's button with the settings for everything that is generated. */
  GenerationQuickAccess: ComponentType
  /** Draws nothing; takes over the conversations that earlier versions kept in the page. */
  ConversationUpgrade: ComponentType<{ accountKey: string; projects: readonly LocalProject[] }>

  /** Resolves when nothing is left to be saved. */
  saveOpenCanvases: () => Promise<void>
}

export const InterfacePartsContext = createContext<InterfaceParts | null>(null)

export function useInterfaceParts(): InterfaceParts {
  const parts = useContext(InterfacePartsContext)
  if (!parts) throw new Error('The parts of the interface are known only inside the App.')
  return parts
}
