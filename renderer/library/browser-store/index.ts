import type { ContentStore } from '../local-store'
import { assetDeletion } from './asset-deletion'
import { assetFiles } from './asset-files'
import { attachments } from './attachments'
import { characters } from './characters'
import { draftAssets } from './draft-assets'
import { draftPromotion } from './draft-promotion'
import { generatedAssets } from './generated-assets'
import { generationStates } from './generation-states'
import { imageVersions } from './image-versions'
import { projectPackages } from './project-packages'
import { projects } from './projects'
import { scenesAndProps } from './scenes-and-props'
import { worldPackages } from './world-packages'
import { worlds } from './worlds'

export { importBrowserAssetFromFile } from './asset-files'
export { exportBrowserProjectPackage } from './project-packages'

/** Does what the store of the main process does, as far as a page can on its own. */
export const browserStore: ContentStore = {
  ...worlds,
  ...characters,
  ...scenesAndProps,
  ...attachments,
  ...assetDeletion,
  ...generationStates,
  ...draftAssets,
  ...draftPromotion,
  ...generatedAssets,
  ...imageVersions,
  ...worldPackages,
  ...assetFiles,
  ...projects,
  ...projectPackages,
}
