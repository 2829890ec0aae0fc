/*
 * Gathers the functions for older stores into one object, so that a caller needs a single import
 * and can be handed another object of the same shape. `migrateLegacyFileIfMissing` is exported
 * beside that object and is not part of its type.
 */
import { importLegacyAccountStore } from './account-import'
import { normalizePriorAdoptionAssetPaths } from './adopted-asset-paths'
import { finalizeAdoptedAccountStore, quarantineAdoptedAccountStore } from './adopted-rows'
import { adoptClaimedAccountStoreAsUnified, readUnifiedAdoption } from './adoption'
import { finalizeAdoptionRecoveryStoreMerge, mergeAdoptionRecoveryStoreIfNeeded } from './adoption-recovery'
import { legacyAccountPaths } from './earlier-folders'
import { finalizeImportedAccountStoreFiles, finalizeLocalStoreFilePreparation } from './import-cleanup'
import { repairRepeatedAdoptionQuarantine } from './quarantine-repair'
import { mergeDisjointLegacyStoreIfNeeded } from './store-merge'
import { prepareLocalStoreFiles } from './store-preparation'

export { migrateLegacyFileIfMissing } from './earlier-folders'

/** The steps that take over what earlier versions of the program left, in the order of a start. */
export const earlierStores = {
  prepareLocalStoreFiles,
  adoptClaimedAccountStoreAsUnified,
  normalizePriorAdoptionAssetPaths,
  mergeDisjointLegacyStoreIfNeeded,
  // The async wrapper gives the caller a promise, and turns an error thrown while reading into a
  // rejection.
  readUnifiedAdoption: async (userDataDir: string) => readUnifiedAdoption(userDataDir),
  repairRepeatedAdoptionQuarantine,
  quarantineAdoptedAccountStore,
  mergeAdoptionRecoveryStoreIfNeeded,
  legacyAccountPaths,
  importLegacyAccountStore,
  finalizeAdoptedAccountStore,
  finalizeLocalStoreFilePreparation,
  finalizeImportedAccountStoreFiles,
  finalizeAdoptionRecoveryStoreMerge,
}

/**
 * Derived from the object, so a step that is added, removed or given other parameters changes this
 * type too.
 */
export type EarlierStores = typeof earlierStores
