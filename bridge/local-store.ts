import type { LocalStoreChange } from '#schema/records/local-store-change'
import { drafts } from './local-store/drafts'
import { fileImports } from './local-store/files'
import { media } from './local-store/media'
import { packages } from './local-store/packages'
import { production } from './local-store/production'
import { projects } from './local-store/projects'
import { workspaceFolder } from './local-store/workspace-folder'
import { worlds } from './local-store/worlds'
import { event } from './method'

/** What the user keeps. Where the workspace folder takes no changes, a request that makes some fails with "WORKSPACE_WRITE_REQUIRED". */
export const localStore = {
  ...projects,
  ...worlds,
  ...drafts,
  ...production,
  ...packages,
  ...fileImports,
  ...media,
  ...workspaceFolder,
  onDidChange: event<LocalStoreChange>(),
}
