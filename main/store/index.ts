export { AccountLocalStoreManager, type EarlierAccountStores } from './account-store-manager'
export { currentDesktopExecutionScope, type DesktopExecutionScope, withDesktopExecutionScope } from './execution-scope'
export { LocalStore } from './local-store'
export type { ExecutionMode, StoreOptions, WriteGuard } from './store-core'
