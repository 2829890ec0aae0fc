import { AssetIntake } from './asset-intake'
import { BlobReclamation } from './blob-reclamation'
import { BlobStore } from './blob-store'
import { CanvasDocuments } from './canvas-documents'
import { CloudAssetBindings } from './cloud-asset-bindings'
import { Projects } from './projects'
import { StoreCore } from './store-core'
import { StoreSettings } from './store-settings'
import { WorkspaceFolders } from './workspace-folders'

/** The one object through which the program reads and writes what the user keeps: what all parts share, and a part for each subject. */
export class LocalStore extends StoreCore {
  readonly settings = new StoreSettings(this)
  readonly workspaces = new WorkspaceFolders(this)
  readonly projects = new Projects(this, this.settings)
  readonly canvas = new CanvasDocuments(this)
  readonly blobReclamation = new BlobReclamation(this)
  readonly blobs = new BlobStore(this)
  readonly assets = new AssetIntake(this, this.blobs)
  readonly cloudAssetBindings = new CloudAssetBindings(this)
}
