import { expect } from 'vitest'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { asNode, type VideoGenerationData } from '#schema/canvas/node-data'
import { episodeIds } from '#schema/canvas/episode-ids'
import { createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import { settleCanvasDocument } from '#schema/canvas/settle-canvas-document'
import type { GeneratedScript, GeneratedScriptShot } from '#schema/production/generated-script'
import type { WorldAssetKind } from '#schema/records/world'
import { createSampleAsset } from '#schema/scripts/assets/sample-assets'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { updateShot } from '#schema/scripts/shots/shot-updates'
import { editScript } from '#schema/scripts/shots/storyboard-edits'
import { applyOptimizedScriptShotPrompt } from '#interface-rules/script-prompts/index'
import { planScriptVideoNodes } from '#schema/canvas/script-videos/batch-plan'
import { reconcileScriptWithEpisode } from '#schema/canvas/script-videos/episode-shots'
import { addTestBlob } from '../../store/test-store'
import { openTestTools } from '../test-tools'

interface StoryboardOptions {
  /** It was planned and laid out by an agent, in place of the interface. */
  isOfAgent?: boolean
}

/** For tests: a storyboard with its clips' nodes, and the ways in which its user works on it. */
export async function openTestStoryboard(shots: readonly Partial<GeneratedScriptShot>[], { isOfAgent = false }: StoryboardOptions = {}) {
  // An order that is taken back holds its place until its provider answers.
  const tools = await openTestTools({ concurrency: 200 })
  const { store, call } = tools
  const { id: projectId } = await call('create_project', { name: 'Dawn' })
  const { id: episodeOfAgent } = isOfAgent ? await call('upsert_episode', { projectId }) : {}
  const scriptId = isOfAgent ? episodeIds(episodeOfAgent).script : 'storyboard'
  const canvas = () => store.canvas.getCanvasDocument(projectId) as CanvasDocument
  const save = (document: CanvasDocument) => store.canvas.saveCanvasDocument(projectId, settleCanvasDocument(document, canvas()))
  const storyboard = () => asNode(canvas().windows.find(({ id }) => id === scriptId)!, 'script')!
  const script = () => storyboard().data.script!
  const clips = () => canvas().windows.flatMap((node) => asNode(node, 'video-generation') ?? [])
  const editNode = (id: string, data: object) =>
    save({ ...canvas(), windows: canvas().windows.map((node) => (node.id === id ? { ...node, data: { ...node.data, ...data } } : node)) })
  const editStoryboard = (edit: (script: GeneratedScript) => GeneratedScript | undefined) =>
    editNode(scriptId, { script: editScript(script(), edit) })

  if (isOfAgent) {
    const planned = shots.map(({ finalPrompt: prompt, dialogueOrNarration, durationSeconds, lightingMood }, at) => {
      const camera = { params: { lightingMood } }
      return { index: at + 1, prompt, dialogue: dialogueOrNarration || null, durationSeconds, camera }
    })
    await call('replace_episode_shots', { episodeId: episodeOfAgent, shots: planned })
    await call('sync_episode_to_canvas', { projectId, episodeId: episodeOfAgent })
  } else {
    const written = shots.map((shot, at) =>
      createSampleShot({ id: `row-${at}`, index: at + 1, finalPromptSource: 'optimized', finalPromptStatus: 'ready', ...shot }),
    )
    const window = createSampleWindow({ id: scriptId, type: 'script', data: { script: createSampleScript(written) } })
    store.canvas.saveCanvasDocument(projectId, createSampleDocument([window]))
  }

  /** What "Generate videos" does. Answers the prompts of the nodes that it would queue. */
  async function generateVideos() {
    const [document, scriptWindow] = [canvas(), storyboard()]
    const source = { projectId, sourceScriptWindowId: scriptId }
    const episodeId = store.production.upsertEpisode(source).id
    const episode = await reconcileScriptWithEpisode(
      { reconcileEpisodeShots: async (input) => store.production.reconcileEpisodeShots(input) },
      { ...source, episodeId },
      scriptWindow.data.script!,
    )
    const { archivedShotIds, productionShots } = episode
    const plan = planScriptVideoNodes(
      {
        ...{ document, scriptWindow, script: episode.script, productionShots, worldId: null, world: null, now: document.updatedAt },
        ...{ options: { autoGenerate: true }, defaultMode: 'local_byok', language: 'en' as const },
      },
      { episodeId, archivedShotIds },
    )
    save(plan.document)
    return plan.dueWindowIds.map((id) => clips().find((clip) => clip.id === id)?.data.prompt)
  }
  await generateVideos()

  /** Orders with a tool, and takes the order back once it has reached the provider. Answers the prompts that did. */
  async function order(tool: string, request: object): Promise<string[]> {
    const known = tools.calls.length
    const { id, taskIds = [id] } = await call(tool, request)
    await expect.poll(() => tools.calls.length).toBe(known + taskIds.length)
    const prompts = tools.calls.slice(known).map(({ request: sent }) => (sent as { prompt: string }).prompt)
    for (const taskId of taskIds) await call('cancel_generation_task', { taskId })
    return prompts
  }

  /** A World with assets that have their pictures, on the canvas and in the storyboard. `create` makes others in the World alone. */
  async function openWorld(names: readonly (readonly [WorldAssetKind, string])[]) {
    const { id: worldId } = await call('create_world', { name: 'Harbour' })
    await call('set_project_active_world', { projectId, worldId })
    const create = async (kind: WorldAssetKind, name: string) => {
      const { id: entityId } = await call(`create_${kind}`, { worldId, name, description: name })
      await call(`attach_${kind}_asset`, { worldId, entityId, blobHash: addTestBlob(store, name) })
      return { kind, name, entityId: entityId as string }
    }
    const assets: Awaited<ReturnType<typeof create>>[] = []
    for (const [kind, name] of names) assets.push(await create(kind, name))
    const nodes = assets.map(({ kind, name, entityId }) =>
      createSampleWindow({ id: name, type: 'world-asset', data: { worldId, entityType: kind, entityId, entityName: name } }),
    )
    save({ ...canvas(), windows: [...canvas().windows, ...nodes] })
    const list = (wanted: WorldAssetKind) =>
      assets.flatMap(({ kind, name, entityId }) =>
        kind === wanted ? createSampleAsset({ id: name, kind, name, promotedEntityId: entityId, worldAssetWindowId: name }) : [],
      )
    editStoryboard((before) => ({ ...before, characters: list('character'), scenes: list('scene'), props: list('prop') }))
    return { assets, create }
  }

  return {
    ...{ ...tools, projectId, canvas, save, openWorld, script, clips, editNode, editStoryboard, generateVideos, order },
    shotIds: clips().map(({ data }) => data.shotId!),
    shots: () => script().shots,
    rowIds: script().shots.map(({ id }) => id),
    editRow: (shotId: string, patch: Partial<GeneratedScriptShot>) => editStoryboard((before) => updateShot(before, shotId, () => patch)),
    editClip: (at: number, data: VideoGenerationData) => editNode(clips()[at]!.id, data),
    composeAll: (write: (shot: GeneratedScriptShot) => string) =>
      editStoryboard((before) => ({
        ...before,
        shots: before.shots.map((shot) => applyOptimizedScriptShotPrompt(shot, { prompt: write(shot) }, before)),
      })),
    orderShot: async (shotId: string) => (await order('submit_video_generation', { shotId }))[0]!,
  }
}
