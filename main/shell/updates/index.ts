export { connectDesktopUpdates } from './connect-desktop-updates'
export type { DesktopUpdateService } from './desktop-update-service'
