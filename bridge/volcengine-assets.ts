import type { VolcengineCharacterBinding } from '#schema/records/character-binding'
import { request } from './method'

export const LIBRARY_TEST_STATUSES = ['available', 'invalid_credentials', 'not_entitled', 'permission_denied', 'unavailable'] as const
export type LibraryTestStatus = (typeof LIBRARY_TEST_STATUSES)[number]

/** Where an asset library is. */
export interface VolcengineAssetLibraryPlace {
  apiBaseUrl: string
  region: string
  service: string
  apiVersion: string
  projectName: string
}

/** Never holds a secret. */
export interface VolcengineAssetLibrarySummary extends VolcengineAssetLibraryPlace {
  provider: 'volcengine'
  profileId: string | null
  /** Characters are bound within one scope. */
  scopeId: string | null
  configured: boolean
  safeStorageAvailable: boolean
  /** The library fetches images only from public addresses, which the studio's cloud gives them. */
  hasUploadService: boolean
  accessStatus: LibraryTestStatus | 'untested'
  lastCheckedAt: string | null
  updatedAt: string | null
}

export interface VolcengineAssetLibraryCredentials extends Partial<VolcengineAssetLibraryPlace> {
  accessKeyId: string
  secretAccessKey: string
  sessionToken?: string
}

export interface VolcengineAssetLibraryTestResult {
  ok: boolean
  status: LibraryTestStatus
  checkedAt: string
  message?: string
}

/** A character's image as the caller last saw it. */
export interface CharacterImage {
  worldId: string
  characterId: string
  attachmentId: string
  attachmentRevision: number
  /** The character's. */
  entityRevision: number
  blobHash: string
  characterType?: VolcengineCharacterBinding['characterType']
}

export interface CharacterRegistration extends CharacterImage {
  characterName: string
}

export interface ManualCharacterBinding extends CharacterImage {
  assetId: string
  groupId?: string
}

/** "foreign_account": bound in a library other than the one that is set up now. */
export type ShownCharacterBinding = Omit<VolcengineCharacterBinding, 'status'> & {
  status: VolcengineCharacterBinding['status'] | 'foreign_account'
}

/** The user's Volcengine asset library, through which Seedance knows a character from one video to the next. */
export const volcengineAssets = {
  getLibrary: request<() => Promise<VolcengineAssetLibrarySummary>>(),
  /** Saves only credentials that reach the library. */
  configureLibrary: request<(credentials: VolcengineAssetLibraryCredentials) => Promise<VolcengineAssetLibrarySummary>>(),
  clearLibrary: request<() => Promise<VolcengineAssetLibrarySummary>>(),
  /** A test that fails is an answer. */
  testLibrary: request<() => Promise<VolcengineAssetLibraryTestResult>>(),
  getCharacterBinding: request<(characterId: string) => Promise<ShownCharacterBinding | null>>(),
  bindExistingCharacterAsset: request<(binding: ManualCharacterBinding) => Promise<VolcengineCharacterBinding>>(),
  ensureCharacterAsset: request<(worldId: string, characterId: string) => Promise<ShownCharacterBinding | null>>(),
  unlinkCharacter: request<(characterId: string) => Promise<void>>(),
}
