import { createNodeDialogState } from '../workbench/features/feature-state'
import type { ScriptWorkspace } from '../workbench/node-types/module-definition'

/** The script node whose dialog is open, and the workspace that it shows. */
export const scriptDialog = createNodeDialogState<{ windowId: string; workspace: ScriptWorkspace }>()
