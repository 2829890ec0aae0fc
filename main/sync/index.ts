export { PersonalAutoSync } from './personal-auto-sync'
export { PersonalSyncService } from './personal-sync-service'
export { syncRequests } from './sync-requests'
export { uniteCanvases, uniteWorlds } from './unite-snapshots'
