import type { CharacterImage, ManualCharacterBinding, VolcengineAssetLibraryCredentials } from '#bridge/volcengine-assets'
import type { JsonRecord } from '#schema/record-reading'
import { answer, type Handlers } from '../platform/bridge'
import { sameAssetLibraryProject } from '../provider-keys'
import { optionalOneOf, optionalPlainString, requireRecord, requireString } from '../store/requests/argument-readers'
import { VolcengineAssetLibraryClient } from './asset-library-client'
import { bindByHand } from './binding-writer'
import type { VolcengineCharacterAssetManager } from './character-asset-manager'
import { requireCurrentCharacterAsset } from './character-images'
import type { CharacterAssetDeps } from './character-registrar'

export function volcengineAssetRequests(deps: CharacterAssetDeps, manager: VolcengineCharacterAssetManager): Handlers<'volcengineAssets'> {
  const { library, store, network } = deps
  return {
    getLibrary: () => library.getSummary(),
    configureLibrary: answer(libraryCredentialsInput, async (credentials) => {
      await configureLibrary(deps, credentials)
      manager.askAgain()
      return library.getSummary()
    }),
    async clearLibrary() {
      await library.clear()
      return library.getSummary()
    },
    async testLibrary() {
      const result = await new VolcengineAssetLibraryClient(await library.getConfig(), network).testAccess()
      await library.recordTest(result)
      if (result.ok) manager.askAgain()
      return result
    },
    getCharacterBinding: answer(readCharacterId, async (characterId) => {
      const config = await library.getConfig().catch(() => undefined)
      return manager.currentOrForeignBinding(config?.scopeId ?? null, characterId)
    }),
    bindExistingCharacterAsset: answer(bindExistingInput, async ({ assetId, groupId = null, ...image }) => {
      const { scopeId } = await library.getConfig()
      requireCurrentCharacterAsset(store.worlds.getWorld(image.worldId), image)
      return bindByHand(store.providerAssetBindings, scopeId, image, { groupId, assetId })
    }),
    ensureCharacterAsset: answer(
      (worldId, characterId) => [requireString(worldId, 'World id'), ...readCharacterId(characterId)],
      (worldId, characterId) => manager.ensureCharacter(worldId, characterId),
    ),
    unlinkCharacter: answer(readCharacterId, async (characterId) => {
      store.providerAssetBindings.removeVolcengineCharacterBinding((await library.getConfig()).scopeId, characterId)
    }),
  }
}

/** Saves credentials once they have reached the library. */
export async function configureLibrary({ library, network }: CharacterAssetDeps, credentials: VolcengineAssetLibraryCredentials) {
  const previous = await library.getConfig().catch(() => undefined)
  const candidate = await library.getCandidate(credentials)
  const client = new VolcengineAssetLibraryClient(candidate, network)
  const test = await client.testAccess()
  if (!test.ok) throw new Error(test.message || `Volcengine asset library configuration is ${test.status}.`)
  // Another key of the same account sees the same group: the characters stay bound.
  const seesPreviousGroup =
    previous?.groupId &&
    previous.groupName &&
    sameAssetLibraryProject(previous, candidate) &&
    (await client.findGroupByExactName(previous.groupName)) === previous.groupId
  await library.save(credentials, seesPreviousGroup ? previous : undefined)
  await library.recordTest(test)
}

function readCharacterId(value: unknown): [string] {
  return [requireString(value, 'Character id')]
}

function libraryCredentialsInput(value: unknown): [VolcengineAssetLibraryCredentials] {
  const given = requireRecord(value, 'Volcengine asset library credentials')
  const credentials: VolcengineAssetLibraryCredentials = {
    accessKeyId: requireString(given.accessKeyId, 'Access Key ID'),
    secretAccessKey: requireString(given.secretAccessKey, 'Secret Access Key'),
  }
  for (const field of ['sessionToken', 'apiBaseUrl', 'region', 'service', 'apiVersion', 'projectName'] as const) {
    credentials[field] = optionalPlainString(given[field], field)
  }
  return [credentials]
}

function bindExistingInput(value: unknown): [ManualCharacterBinding] {
  const given = requireRecord(value, 'Volcengine character binding')
  const image = readCharacterImage(given)
  const assetId = normalizeAssetId(requireString(given.assetId, 'Volcengine Asset ID'))
  return [{ ...image, assetId, groupId: optionalPlainString(given.groupId, 'Group id')?.trim() || undefined }]
}

function readCharacterImage(given: JsonRecord): CharacterImage {
  return {
    worldId: requireString(given.worldId, 'World id'),
    characterId: requireString(given.characterId, 'Character id'),
    attachmentId: requireString(given.attachmentId, 'Attachment id'),
    attachmentRevision: requireRevision(given.attachmentRevision, 'Attachment revision'),
    entityRevision: requireRevision(given.entityRevision, 'Character revision'),
    blobHash: requireString(given.blobHash, 'Blob hash'),
    characterType: optionalOneOf(['virtual', 'real_person'], given.characterType, 'Character type must be virtual or real_person.'),
  }
}

function requireRevision(value: unknown, label: string): number {
  if (typeof value !== 'number' || !Number.isSafeInteger(value) || value < 1) throw new Error(`${label} must be a positive integer.`)
  return value
}

/** Users paste the id with or without its scheme. */
function normalizeAssetId(text: string): string {
  const id = text.trim().replace(/^asset:\/\//i, '')
  if (!/^[^\s/]+$/.test(id)) throw new Error('Volcengine Asset ID must be one id, without blanks or slashes.')
  return id
}
