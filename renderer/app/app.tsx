/*
 * Nests the providers around the interface. `parts` comes in from outside: the update provider is
 * taken from it directly, and AppContent gets its dialogs through the context, which is therefore
 * outermost. The Toaster stands beside the recovery gate and not within it, so it is mounted even
 * while the gate holds the rest back.
 */
import { TooltipProvider } from '../foundation/overlays'
import { Toaster } from '../foundation/toasts'
import { AppContent } from './app-content'
import { AuthProvider } from '../library/account/account-context'
import { DatabaseRecoveryGate } from './database-recovery/database-recovery-gate'
import { type InterfaceParts, InterfacePartsContext } from '../library/interface-parts'
import { LocalWorkspaceFolderProvider } from '../library/workspace-folder/workspace-folder-context'

/** Each level needs those around it. Behind a database that can't be opened, nothing else begins. */
export function App({ parts }: { parts: InterfaceParts }) {
  const { DesktopUpdateProvider } = parts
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
