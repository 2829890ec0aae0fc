/*
 * Builds a catalogue of the canvas's nodes and the world's characters, scenes, props and styles,
 * and later finds chosen items again in a newly built one. Each item has an id that says where it
 * comes from and a revision hashed from its data. Capturing needs both to match, which is how a
 * change after the choice is noticed. What is captured is the catalogue's own entry, never data
 * sent along with the selection.
 */
import { createTovanAssetUrl } from '#schema/blob-hash'
import { canonicalJson } from '#schema/canonical-json'
import { TRANSIENT_FIELDS } from '#schema/canvas/transient-fields'
import { parseWorldStyle } from '#schema/production/styles/world-style'
import { readString, toList, toRecord, toText } from '#schema/record-reading'
import type { AssistantMentionReference, AssistantMentionSelection } from '#schema/records/assistant-inputs'
import type { AssetAttachmentRecord, CharacterRecord, SceneRecord, WorldAssetKind, WorldBundle } from '#schema/records/world'
import { fingerprint, sha256Hex } from '../../db'
import type { LocalStore } from '../../store'
import { assistantStyleImages, type IsStyleImage, requireListedProject } from './input-files'

/**
 * Node types that aren't listed here can't be mentioned. The keys are `unknown` because a node's
 * type is looked up before it has been checked.
 */
const NODE_KINDS = new Map<unknown, AssistantMentionReference['kind']>([
  ['text', 'text'],
  ['script', 'production'],
  ['image-generation', 'image'],
  ['image', 'image'],
  ['video-generation', 'video'],
  ['video', 'video'],
  ['audio', 'audio'],
])

/** All that a request can name with "@": the canvas's nodes, then what the project's world holds. */
export function assistantMentions(store: LocalStore, projectId: string): AssistantMentionReference[] {
  const { activeWorldId } = requireListedProject(store, projectId)
  const isStyleImage = assistantStyleImages(store)
  const bundle = activeWorldId ? store.worlds.getWorld(activeWorldId) : null
  const nodes = toList(toRecord(store.canvas.getCanvasDocument(projectId)).windows)
  const mentions = [
    ...nodes.flatMap((node) => mentionNode(node, isStyleImage)),
    ...(bundle ? [...mentionEntities(store, bundle, isStyleImage), ...mentionStyles(bundle)] : []),
  ]
  // A label used more than once gets the id added on each of its items, so two nodes named Photo
  // become "Photo · canvas:p1" and "Photo · canvas:p2".
  const uses = new Map<string, number>()
  for (const { label } of mentions) uses.set(label, (uses.get(label) ?? 0) + 1)
  return mentions.map((mention) => (uses.get(mention.label) === 1 ? mention : { ...mention, label: `${mention.label} · ${mention.id}` }))
}

/** Refuses an item that has changed or gone since it was chosen. */
export function captureAssistantMentions(
  store: LocalStore,
  projectId: string,
  selections: readonly AssistantMentionSelection[],
): AssistantMentionReference[] {
  // Spares a message without mentions the catalogue, which reads all worlds.
  if (selections.length === 0) return []
  const catalogue = assistantMentions(store, projectId)
  return selections.map(({ id, revision }) => {
    const found = catalogue.find((mention) => mention.id === id && mention.revision === revision)
    if (!found) throw new Error('AGENT_CONTEXT_CHANGED')
    return found
  })
}

function mentionNode(node: unknown, isStyleImage: IsStyleImage): AssistantMentionReference[] {
  const { id, type, title, data = {} } = toRecord(node)
  const kind = NODE_KINDS.get(type)
  if (!kind || typeof id !== 'string') return []
  // The key follows the kind, such as `imageBlobHash` or `videoBlobHash`, with `resultBlobHash` as
  // the other place to look.
  const blobHash = readString(data, `${kind}BlobHash`, 'resultBlobHash')
  // A node that shows a style picture is left out whole, not just without its picture.
  if (blobHash && isStyleImage(blobHash)) return []
  return [
    {
      id: `canvas:${id}`,
      source: 'canvas',
      windowId: id,
      label: toText(title) || id,
      kind,
      // A generation's progress must not refuse the request that names its node.
      revision: sha256Hex(canonicalJson(data, TRANSIENT_FIELDS)),
      content: JSON.stringify(data),
      ...(blobHash && (kind === 'image' ? withPreview(blobHash) : { blobHash })),
    },
  ]
}

function mentionEntities(store: LocalStore, bundle: WorldBundle, isStyleImage: IsStyleImage): AssistantMentionReference[] {
  // The primary sheet wins unless it is a style picture. Otherwise the entity's newest asset whose
  // stored file is an image is taken, and there may be none.
  const findImage = (entity: CharacterRecord | SceneRecord, assets: AssetAttachmentRecord[]) => {
    const sheet = readString(entity, 'primarySheetBlobHash')
    if (sheet && !isStyleImage(sheet)) return sheet
    // The filter makes a new array, so sorting it doesn't reorder the bundle's own list.
    return assets
      .filter(({ parentId, blobHash }) => parentId === entity.id && !isStyleImage(blobHash))
      .sort((a, b) => b.updatedAt.localeCompare(a.updatedAt))
      .find(({ blobHash }) => store.blobs.getAssetFile(blobHash)?.mimeType?.startsWith('image/'))?.blobHash
  }
  const mention = (kind: WorldAssetKind, entities: (CharacterRecord | SceneRecord)[], assets: AssetAttachmentRecord[]) =>
    entities.map((entity) => {
      const blobHash = findImage(entity, assets)
      // The picture is part of the revision, so a newer one refuses an earlier choice even when
      // the entity itself is unchanged.
      return {
        ...identifyInWorld(bundle, kind, entity),
        revision: fingerprint([entity, blobHash ?? null]),
        content: JSON.stringify(entity),
        ...(blobHash && withPreview(blobHash)),
      }
    })
  return [
    ...mention('character', bundle.characters, bundle.characterAssets),
    ...mention('scene', bundle.scenes, bundle.sceneAssets),
    ...mention('prop', bundle.props, bundle.propAssets),
  ]
}

function mentionStyles(bundle: WorldBundle): AssistantMentionReference[] {
  // The revision covers the prompt alone, since that is the content a model gets. Renaming a style
  // doesn't refuse a request that names it.
  return parseWorldStyle(bundle.world.style).profiles.map((profile) => ({
    ...identifyInWorld(bundle, 'style', profile),
    revision: fingerprint(profile.stylePrompt),
    content: profile.stylePrompt,
  }))
}

function identifyInWorld({ world }: WorldBundle, kind: WorldAssetKind | 'style', { id, name }: { id: string; name: string }) {
  // An empty name falls back to the id, so the label never starts blank.
  const label = `${name || id} · ${world.name}`
  // The kind is part of the id, which keeps a character and a scene apart even if their own ids
  // were equal.
  return { id: `world:${world.id}:${kind}:${id}`, source: 'world', worldId: world.id, entityId: id, label, kind } as const
}

/**
 * For pictures only: a video or sound node carries its hash without a preview address.
 */
const withPreview = (blobHash: string) => ({ blobHash, previewUrl: createTovanAssetUrl(blobHash) })
