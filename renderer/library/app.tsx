/*
 * Wraps the interface's content in the providers it shares, and hands the given parts down through
 * a context. The toaster stands beside the database gate, not inside it, so it is mounted whatever
 * the gate shows.
 */
import { TooltipProvider } from '../foundation/overlays'
import { Toaster } from '../foundation/toasts'
import { AppContent } from './shell/app-content'
import { AuthProvider } from './shell/account/account-context'
import { DatabaseRecoveryGate } from './shell/database-recovery/database-recovery-gate'
import { type InterfaceParts, InterfacePartsContext } from './shell/interface-parts'
import { LocalWorkspaceFolderProvider } from './shell/workspace-folder/workspace-folder-context'

/** Each level needs those around it. Behind a database that can't be opened, nothing else begins. */
export function App({ parts }: { parts: InterfaceParts }) {
  // A build without desktop updates gives no such provider, and `Through` fills its level so that
  // the tree below stays the same.
  const { DesktopUpdateProvider = Through } = parts
  return (
    <InterfacePartsContext value={parts}>
      <TooltipProvider>
        <DatabaseRecoveryGate>
          <AuthProvider>
            <DesktopUpdateProvider>
              <LocalWorkspaceFolderProvider>
                <AppContent />
              </LocalWorkspaceFolderProvider>
            </DesktopUpdateProvider>
          </AuthProvider>
        </DatabaseRecoveryGate>
        <Toaster />
      </TooltipProvider>
    </InterfacePartsContext>
  )
}

/**
 * Declared below `App`, which is fine because `App` reads it only when it renders, after the
 * module has been evaluated.
 */
const Through: NonNullable<InterfaceParts['DesktopUpdateProvider']> = ({ children }) => children
