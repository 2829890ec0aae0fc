import { type AssetMentionReference, noPresetStyleMentionId } from '../../prompts/mentions/asset-mentions'
import { getGeneratedScriptShotMentionRefs, hasExplicitUserFinalPromptReferenceSelection } from '../../prompts/writing/final-prompt'
import { isOneOf } from '../../record-reading'
import { WORLD_ASSET_KINDS, type WorldAssetKind, type WorldBundle } from '../../records/world'
import type {
  GeneratedScript,
  GeneratedScriptAsset,
  GeneratedScriptMentionRef,
  GeneratedScriptShot,
} from '../../production/generated-script'
import { findMentionedAsset, findMentionedEntity } from './mentioned-entity'
import {
  type ReferencePolicy,
  type RevisionRef,
  type ShotReferenceStyle,
  uniteRevisionRefs,
  withShotReferenceStyle,
} from '../../production/reference-policy'
import { parseWorldStyle } from '../../production/styles/world-style'
import { findWorldStylePreset } from '../../production/styles/world-style-catalogue'
import { createNoPresetStyleOverride, createPresetStyleOverride } from '../../production/styles/world-style-resolution'

export interface WorldMentionEntity {
  kind: WorldAssetKind
  entityId: string
  entityName: string
  worldId: string
  revision?: number
}

export interface WorldMentionPolicy {
  worldId: string
  referencePolicy: ReferencePolicy
  entities: Omit<WorldMentionEntity, 'revision'>[]
}

type MentionedScript = Pick<GeneratedScript, 'characters' | 'scenes' | 'props'>

/** What a script's shot refers to, all of one world: that of the first thing it mentions. */
export function resolveScriptShotWorldMentionPolicy(
  script: MentionedScript,
  shot: GeneratedScriptShot,
  bundle?: WorldBundle | null,
): WorldMentionPolicy | undefined {
  const assets = new Map([...script.characters, ...script.scenes, ...script.props].map((asset) => [asset.id, asset]))
  const mentions = getGeneratedScriptShotMentionRefs(shot)
  const styleMentions = mentions.filter((mention) => mention.source === 'world_style' && mention.kind === 'style' && mention.entityId)
  const mentioned = mentions
    .filter((mention) => !styleMentions.includes(mention))
    .map((mention) => entityOfMention(mention, findMentionedAsset(mention, assets), bundle))
  const referenced = hasExplicitUserFinalPromptReferenceSelection(shot)
    ? []
    : shot.referencedAssetIds.map((id) => entityOfMention(undefined, assets.get(id), bundle))

  const found = [...mentioned, ...referenced].filter((entity) => entity !== undefined)
  const styleWorldId = styleMentions.map((mention) => mention.worldId || bundle?.world.id).findLast(Boolean)
  const worldId = found[0]?.worldId ?? styleWorldId
  if (!worldId) return undefined

  const entities = new Map<string, WorldMentionEntity>()
  for (const entity of found) {
    const key = `${entity.kind}:${entity.entityId}`
    if (entity.worldId === worldId && !entities.has(key)) entities.set(key, entity)
  }
  const style = styleMentions.map((mention) => styleOfMention(mention, bundle)).findLast((resolved) => resolved !== undefined)
  const policy = createReferencePolicy([...entities.values()])
  return {
    worldId,
    referencePolicy: style ? withShotReferenceStyle(policy, style) : policy,
    entities: [...entities.values()].map(({ revision: _revision, ...entity }) => entity),
  }
}

/** What the prompt of a canvas node takes from the world by mentioning it. Of several styles the last one counts. */
export function createCanvasPromptMentionPolicy(
  mentions: readonly AssetMentionReference[],
  bundle: WorldBundle | null | undefined,
): ReferencePolicy | undefined {
  const entities = mentions.flatMap(({ source, kind, entityId }) => {
    if (!bundle || source !== 'world_asset' || !entityId || !isOneOf(WORLD_ASSET_KINDS, kind)) return []
    const revision = findEntityRevision(bundle, bundle.world.id, kind, entityId)
    return revision === undefined ? [] : { kind, entityId, revision }
  })
  const styleMention = mentions.findLast(({ source, kind, entityId }) => source === 'world_style' && kind === 'style' && entityId)
  const style = styleMention && styleOfMention(styleMention, bundle)
  if (style) return withShotReferenceStyle(createReferencePolicy(entities), style)
  return entities.length > 0 ? createReferencePolicy(entities) : undefined
}

function createReferencePolicy(entities: readonly Pick<WorldMentionEntity, 'kind' | 'entityId' | 'revision'>[]): ReferencePolicy {
  const refsOf = (wanted: WorldAssetKind): RevisionRef[] =>
    uniteRevisionRefs(
      entities
        .filter(({ kind }) => kind === wanted)
        .map(({ entityId, revision }) => (revision === undefined ? { id: entityId } : { id: entityId, revision })),
    )
  const [sceneRef] = refsOf('scene')
  return { characterRefs: refsOf('character'), ...(sceneRef && { sceneRef }), propRefs: refsOf('prop') }
}

function findEntityRevision(
  bundle: WorldBundle | null | undefined,
  worldId: string,
  kind: WorldAssetKind,
  entityId: string,
): number | undefined {
  if (bundle?.world.id !== worldId) return undefined
  const entities = { character: bundle.characters, scene: bundle.scenes, prop: bundle.props }[kind]
  return entities.find((entity) => entity.id === entityId)?.revision
}

function entityOfMention(
  mention: GeneratedScriptMentionRef | undefined,
  asset: GeneratedScriptAsset | undefined,
  bundle: WorldBundle | null | undefined,
): WorldMentionEntity | undefined {
  const entity = findMentionedEntity(mention, asset)
  const worldId = mention?.worldId || asset?.promotedWorldId || asset?.draftWorldId || bundle?.world.id
  if (!entity || !worldId) return undefined
  const { kind, entityId } = entity
  const revision = findEntityRevision(bundle, worldId, kind, entityId)
  return { kind, entityId, entityName: mention?.label || asset?.name || entityId, worldId, ...(revision !== undefined && { revision }) }
}

function styleOfMention(
  { id, entityId }: Pick<GeneratedScriptMentionRef, 'id' | 'entityId'>,
  bundle: WorldBundle | null | undefined,
): ShotReferenceStyle | undefined {
  if (id === noPresetStyleMentionId) return { styleOverride: createNoPresetStyleOverride() }
  if (id.startsWith('world-style-profile:')) {
    const known = bundle && parseWorldStyle(bundle.world.style).profiles.some((profile) => profile.id === entityId)
    return known ? { styleProfileId: entityId } : undefined
  }
  const preset = id.startsWith('world-style-preset:') ? findWorldStylePreset(entityId) : undefined
  return preset && { styleOverride: createPresetStyleOverride(preset) }
}
