import { hashStableValue } from '#schema/canvas/stable-hash'
import type { ScriptData, WorldAssetData } from '#schema/canvas/node-data'
import { normalizeVideoDurationSeconds } from '#schema/generation/video-models'
import type { GeneratedScript, GeneratedScriptAsset, GeneratedScriptShot } from '#schema/production/generated-script'
import { setFields } from '#schema/production/set-fields'
import type { EpisodeRecord, ShotRecord } from '#schema/production/shots/shot'
import { resolveWorldStyleProfile } from '#schema/production/styles/world-style-resolution'
import { readString } from '#schema/record-reading'
import type { WorldAssetKind, WorldBundle } from '#schema/records/world'
import { readProseLanguage, type TextLanguage } from '#schema/text-language'
import { listWorldEntities } from '#schema/canvas/world-assets/canonical-data'
import { type ShotAssemblyPolicy, shotContract } from '../generation/shot-policy'

export interface PlannedShot {
  shot: ShotRecord
  policy: ShotAssemblyPolicy
  /** The shot's own id, unless the user added it to the storyboard. */
  scriptShotId: string
  videoWindowId: string
}

/** A character, scene or prop of the World, and the node that shows it. */
export interface EpisodeAsset {
  kind: WorldAssetKind
  entityId: string
  windowId: string
  data: WorldAssetData
}

export interface EpisodeContents {
  episode: EpisodeRecord
  /** In their order. */
  shots: PlannedShot[]
  bundle: WorldBundle | null
  assets: EpisodeAsset[]
}

export const EPISODE_WORDING = {
  zh: { story: '故事', outline: '故事梗概', dialogue: '对白：', clip: '片段', composition: '剪辑' },
  en: { story: 'Story', outline: 'Story outline', dialogue: 'Dialogue: ', clip: 'Clip', composition: 'Composition' },
}

/** That of the film, since its agent can't tell which one the interface speaks. */
export function episodeLanguage({ episode, shots }: EpisodeContents): TextLanguage {
  return readProseLanguage([episode.title, ...shots.map(({ shot }) => shot.prompt)].join('\n'))
}

export function resolveEpisodeStoryText(contents: EpisodeContents): string {
  const { episode, shots } = contents
  const sources = episode.sourceRefs.flatMap((source) => readString(source, 'text', 'content', 'sourceText', 'preview') ?? [])
  if (sources.length > 0) return sources.join('\n\n')
  const language = episodeLanguage(contents)
  const wording = EPISODE_WORDING[language]
  const beats = shots.map(
    ({ shot: { index, prompt, dialogue } }) =>
      `${index}. ${prompt.trim()}${dialogue?.trim() ? `\n${wording.dialogue}${dialogue.trim()}` : ''}`,
  )
  return [language === 'zh' ? `《${episode.title}》` : episode.title, wording.outline, ...beats].join('\n\n')
}

/** The assets of a shot: its characters, its scene, its props. */
export function assetsOfShot(assets: readonly EpisodeAsset[], { characterIds, sceneId, propIds }: ShotAssemblyPolicy): EpisodeAsset[] {
  return [...characterIds, sceneId, ...propIds].flatMap((id) => assets.find(({ entityId }) => entityId === id) ?? [])
}

/** While no shot has changed, the stored storyboard stays with all that the user did to it; only its assets follow the World. */
export function buildEpisodeScript(contents: EpisodeContents, stored: ScriptData & { episodeShotsSignature?: unknown }) {
  const { episode, shots, bundle, assets } = contents
  const episodeShotsSignature = hashStableValue(shots.map(({ shot, policy }) => [shot.id, shot.revision, policy]))
  const kept = stored.episodeShotsSignature === episodeShotsSignature ? stored.script : undefined
  const listAssets = (kind: WorldAssetKind) => [
    ...assets.flatMap((asset) => (bundle && asset.kind === kind ? toScriptAsset(asset, bundle) : [])),
    ...(kept?.[`${kind}s`]?.filter(({ promotedEntityId }) => !promotedEntityId) ?? []),
  ]
  const script: GeneratedScript = {
    ...(kept ?? {
      title: episode.title,
      genre: '短剧',
      durationSuggestion: `${shots.reduce((sum, { shot }) => sum + (shot.durationSeconds ?? normalizeVideoDurationSeconds(null)), 0)}s`,
      tone: resolveWorldStyleProfile(bundle?.world.style).profile?.stylePrompt,
      summary: shots
        .map(({ shot }) => shot.prompt)
        .join('\n')
        .slice(0, 320),
      shots: shots.map((planned) => toScriptShot(planned, assets)),
    }),
    characters: listAssets('character'),
    scenes: listAssets('scene'),
    props: listAssets('prop'),
  }
  return { script, episodeShotsSignature }
}

function toScriptAsset({ kind, entityId, windowId, data }: EpisodeAsset, bundle: WorldBundle): GeneratedScriptAsset {
  const entity = listWorldEntities(bundle, kind).find(({ id }) => id === entityId)!
  const facts = 'dna' in entity ? entity.dna : entity.metadata
  const summary =
    ('dna' in entity ? readString(facts, 'role', 'appearance', 'profile', 'visualDescription') : entity.description) || entity.name
  const visualDescription = readString(facts, 'appearance', 'visualDescription') ?? summary
  return setFields({
    id: entityId,
    kind,
    name: entity.name,
    summary,
    visualDescription,
    visualWeight: 3,
    sourceEvidence: [],
    independentIdentity: true,
    imagePrompt: readString(facts, 'imagePrompt') ?? visualDescription,
    imageBlobHash: data.previewBlobHash,
    worldAssetWindowId: windowId,
    generationStatus: data.previewBlobHash ? 'complete' : 'idle',
    promotedWorldId: entity.worldId,
    promotedEntityId: entityId,
    promotedAssetId: data.attachmentId,
  })
}

function toScriptShot({ shot, policy, scriptShotId }: PlannedShot, assets: readonly EpisodeAsset[]): GeneratedScriptShot {
  const used = assetsOfShot(assets, policy)
  return setFields({
    id: scriptShotId,
    productionShotId: shot.id,
    index: shot.index,
    durationSeconds: normalizeVideoDurationSeconds(shot.durationSeconds),
    visualDescription: shot.prompt,
    shotSize: readString(shot.camera, 'shotType') ?? 'cinematic',
    lightingMood: readString(shot.camera.params, 'lightingMood') ?? '',
    soundEffect: readString(shot.camera.params, 'soundEffect'),
    dialogueOrNarration: shot.dialogue ?? undefined,
    cameraMotion: readString(shot.camera, 'movement') ?? '',
    emotionChange: shot.emotion ?? undefined,
    generationContract: shotContract(shot),
    finalPrompt: shot.prompt,
    finalPromptSource: 'user',
    finalPromptStatus: 'ready',
    referencedAssetIds: used.map(({ entityId }) => entityId),
    mentionRefs: used.map(({ kind, entityId, windowId, data }) => ({
      id: `world-asset:${windowId}`,
      label: data.entityName ?? '',
      source: 'world_asset' as const,
      kind,
      worldId: data.worldId,
      entityId,
      windowId,
    })),
  })
}
