import { findWorldStylePreset } from '../production/styles/world-style-catalogue'
import { resolveWorldStyleProfile } from '../production/styles/world-style-resolution'
import type { JsonRecord } from '../record-reading'
import type { SceneRecord, WorldBundle } from '../records/world'
import { summarizeJsonObject } from './summarize-json-object'

export type WorldIdentity = {
  id: string
  name: string
  gender?: string
  description?: string
}

/** What a language model is told of a world, so that it knows the world's characters, scenes and props again in a story. */
export type WorldIdentityContext = {
  worldId: string
  worldName: string
  lore?: string
  stylePrompt?: string
  styleNegativePrompt?: string
  /** How camera and action move in the world's style. */
  cameraStyle?: string
  characters: WorldIdentity[]
  scenes: WorldIdentity[]
  props: WorldIdentity[]
}

export function createNovelAssetExtractionWorldContext(bundle: WorldBundle | null | undefined): WorldIdentityContext | undefined {
  if (!bundle) return undefined
  const { world, characters, scenes, props } = bundle
  const { profile } = resolveWorldStyleProfile(world.style)
  return {
    worldId: world.id,
    worldName: world.name,
    lore: summarizeJsonObject(world.lore),
    stylePrompt: profile?.stylePrompt,
    styleNegativePrompt: profile?.negativePrompt,
    cameraStyle: findWorldStylePreset(profile?.preset)?.cinematicPrompt,
    characters: characters.map(({ id, name, gender, dna }) => ({
      id,
      name,
      ...(gender && { gender }),
      description: describe(dna),
    })),
    scenes: scenes.map(identityOf),
    props: props.map(identityOf),
  }
}

/**
 * What a room is for doesn't tell how it looks, or that its picture doesn't show the house. Its other names come first, since some requests cut
 * the rest.
 */
function identityOf({ id, name, description, metadata }: SceneRecord): WorldIdentity {
  return { id, name, description: describe({ aliases: metadata.aliases, profile: description, ...metadata }) }
}

/** Once: the prompts of its picture say again what the description does. */
function describe({
  materializationSource: _source,
  importedFrom: _origin,
  statedLook: _look,
  finalPromptOverride: _order,
  sourcePrompt,
  imagePrompt,
  ...facts
}: JsonRecord): string {
  const visualDescription = facts.visualDescription || imagePrompt || sourcePrompt
  const profile = facts.profile === visualDescription ? undefined : facts.profile
  return summarizeJsonObject({ ...facts, profile, visualDescription })
}
