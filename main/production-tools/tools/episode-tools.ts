import { z } from 'zod'
import { episodeIds } from '#schema/canvas/episode-ids'
import { createUniqueNumberedEntityName } from '#schema/copy-names'
import { DEFAULT_PROJECT_NAMES, isDefaultName } from '#schema/default-names'
import { isEqual } from '#schema/is-equal'
import type { EpisodeRecord } from '#schema/production/shots/shot'
import { type JsonRecord, toList, toRecord, toText } from '#schema/record-reading'
import type { LocalStore } from '../../store'
import { addOnce } from '../canvas/added-shots'
import { syncEpisodeToCanvas } from '../canvas/episode-canvas'
import { addShot, replaceShots } from '../canvas/new-shot'
import { followChange } from '../canvas/follow-change'
import { findCanvas } from '../canvas/project-canvas'
import { withRows } from '../canvas/shot-rows'
import { callToUndo, listShotChanges, undoShotChange } from '../canvas/undo-shots'
import { findStoryboard, isUsersFilm } from '../canvas/users-film'
import { findClip, findNewerText, listOutdatedPrompts, listShotClips, placeShotVideos, withClips } from '../canvas/video-target'
import { settleContract } from '../generation/shot-policy'
import { blobHash, entityStatus, generationContract, id, jsonObject, text, videoAspectRatio } from '../input-fragments'
import { findProject, findShot, found, nameThem } from '../lookups'
import { replacedFields } from '../replaced-fields'
import { defineTool, NotedAnswer } from '../tool'
import { readShotReferences } from './shot-references'

export const SHOT_PROMPT =
  'What is seen and heard, with camera, light, emotion and lines; World assets as @Name. A submitted clip is told no words of the other fields.'
export const PROMPT_HAS_TO_FOLLOW =
  'The prompt is from before this change, and no clip is made with it: pass it again with the change in it.'
export const tellOthersToWrite = (shotIds: readonly string[]) =>
  shotIds.length > 0 && `These shots need a prompt for the rows that they play now, too: ${nameThem(shotIds)}.`
export const shotFields = {
  sceneId: id.nullable().optional().describe("A scene of the project's World."),
  dialogue: z.string().nullable().optional().describe('One line for each speaker: "Name: words".'),
  camera: jsonObject
    .optional()
    .describe('{"shotType":"close-up","movement":"slow push-in","params":{"lightingMood":"…","soundEffect":"…"}}'),
  emotion: z.string().nullable().optional(),
  durationSeconds: z.number().positive().nullable().optional().describe('4 to 15 for most video models.'),
  generationContract: generationContract.nullable().optional(),
  referencePolicy: jsonObject.optional().describe('Who and what is seen: {"characterRefs":[{"id":"…"}],"propRefs":[{"id":"…"}]}'),
  status: entityStatus.optional(),
}

/** What the storyboard's table says of a shot. */
export const storyboardRow = z
  .strictObject({
    ...{ frame: text, line: z.string(), light: z.string(), place: z.string(), size: z.string(), sound: z.string(), camera: z.string() },
    seconds: z.number().positive(),
  })
  .partial()

/** Whoever numbers them from 0 is refused, and what was called behind it goes on with an empty film. */
const shotIndex = z.int().positive().describe('The first shot has 1.')

/** All shots in their places, and the texts of those alone that are others than before: a film has thousands of words. */
function tellChangedShots(before: readonly object[], shots: readonly object[]): object[] {
  // Rows are told by their numbers, which a shot before them changes.
  const textsOf = ({ index: _index, title: _title, rows, ...texts }: JsonRecord) => ({ ...texts, rows: Object.values(toRecord(rows)) })
  const former = new Map(before.map(toRecord).map((shot) => [shot.id, textsOf(shot)]))
  return shots.map(toRecord).map((shot) => {
    const { id, index, title } = shot
    return isEqual(former.get(id), textsOf(shot)) ? { id, index, title } : shot
  })
}

/** After its first film, unless the user has named it, or has a storyboard there of their own. */
function nameProject(store: LocalStore, { id: episodeId, projectId }: EpisodeRecord, title: string): void {
  const project = findProject(store, projectId)
  const nodes = toList(store.canvas.peekCanvasDocument(projectId)?.windows).map(toRecord)
  const { ownsWindow } = episodeIds(episodeId)
  const hasScript = nodes.some(({ id, type, data }) => type === 'script' && toRecord(data).script && !ownsWindow(toText(id)))
  if (!project || hasScript || !isDefaultName(project.name, DEFAULT_PROJECT_NAMES)) return
  store.projects.renameProject(projectId, createUniqueNumberedEntityName(title, store.projects.listProjects(), projectId))
}

/** The user reads other titles than an episode's: those of their own storyboard and project. */
function tellShownTitles(store: LocalStore, episode: EpisodeRecord, isOnlyFilm: boolean): string | undefined {
  const document = followChange(() => findCanvas(store, episode.projectId))?.document
  if (!document || !isUsersFilm(document, episode)) return undefined
  const shown = { storyboard: findStoryboard(document, episode)?.title, project: isOnlyFilm && findProject(store, episode.projectId)?.name }
  const others = Object.entries(shown).flatMap(([what, title]) => (title && title !== episode.title ? `the ${what} "${title}"` : []))
  return others.length > 0
    ? `Only the episode has this title now. The studio's window still calls ${others.join(' and ')}: the user can rename that there, and no tool does.`
    : undefined
}

const STORYBOARD_IS_USERS =
  "This would take the place of the user's own storyboard. Change its rows with update_shot, and add some with create_shot. Only if the user asks for another storyboard, pass replacesStoryboard: true."

export const episodeTools = {
  list_episodes: defineTool({
    description: 'List the episodes of a project. An episode is one film: a list of shots.',
    input: { projectId: id },
    async run({ projectId }, { localStore: store }) {
      found(findProject(store, projectId), 'Project', projectId)
      await store.canvas.copies.bringUpToDateInSteps(projectId)
      return store.production.listEpisodes({ projectId })
    },
  }),
  get_episode: defineTool({
    description: 'Read an episode with its shots.',
    input: { episodeId: id },
    async run({ episodeId }, { localStore: store }) {
      const { episode, shots, ...others } = found(store.production.getEpisode(episodeId), 'Episode', episodeId)
      const changes = listShotChanges(store, episode)
      const [latest] = changes
      const undone = latest && { changes, undo: callToUndo(episodeId, latest.undoToken) }
      return { ...others, episode, shots: await withClips(store, episode, shots), ...undone }
    },
  }),
  upsert_episode: defineTool({
    description: 'Create an episode, or update the one with the same sourceScriptWindowId. Without that key every call creates another.',
    input: {
      projectId: id,
      sourceScriptWindowId: id.optional().describe('A key of your choice that stays the same for this episode.'),
      title: text.optional().describe("The episode's. A project without a name gets it, too."),
      index: z.int().positive().optional(),
      showId: id.optional(),
      sourceRefs: z.array(jsonObject).optional().describe('The story: [{"title":"…","text":"…"}]'),
      targetDurationSeconds: z.number().positive().optional(),
      status: entityStatus.optional(),
    },
    run(given, { localStore: store }) {
      const { production } = store
      const { projectId, sourceScriptWindowId: key } = given
      const episodes = production.listEpisodes({ projectId })
      const before = key && episodes.find(({ sourceScriptWindowId }) => sourceScriptWindowId === key)
      // The store counts from 0, and agents take that for the way to number shots.
      const isFirst = episodes.length === 0 && !given.showId
      const episode = production.upsertEpisode(isFirst ? { index: 1, ...given } : given)
      const isOnlyFilm = episodes.every(({ id }) => id === episode.id)
      if (given.title && isOnlyFilm) nameProject(store, episode, given.title)
      const warning = given.title && tellShownTitles(store, episode, isOnlyFilm)
      return before ? { ...episode, replaced: replacedFields(before, episode, Object.keys(given)), ...(warning && { warning }) } : episode
    },
  }),
  list_shots: defineTool({
    description: "List an episode's shots, each with its clip, which can play several rows of the storyboard: users count those.",
    input: { episodeId: id },
    run({ episodeId }, { localStore: store }) {
      const { episode, shots } = found(store.production.getEpisode(episodeId), 'Episode', episodeId)
      return withClips(store, episode, shots)
    },
  }),
  get_shot: defineTool({
    description: 'Read all of one shot.',
    input: { shotId: id },
    run: ({ shotId }, { localStore: store }) => withRows(store, found(store.production.getShot(shotId), 'Shot', shotId)),
  }),
  replace_episode_shots: defineTool({
    description:
      'Replace ALL shots of an episode. Their clips leave the film and stay on the canvas. Later, use update_shot and create_shot.',
    input: {
      episodeId: id,
      shots: z
        .array(z.object({ index: shotIndex, prompt: text.describe(SHOT_PROMPT), ...shotFields }))
        .max(500)
        .optional(),
      undoToken: id.optional().describe('Takes a change back, in place of shots. get_episode lists them.'),
      replacesStoryboard: z.boolean().optional(),
    },
    async run({ episodeId, shots: given, undoToken, replacesStoryboard }, { localStore: store }) {
      if ((given === undefined) === (undoToken === undefined)) throw new Error('Give either the new shots or an undoToken.')
      const { episode } = found(store.production.getEpisode(episodeId), 'Episode', episodeId)
      if (undoToken !== undefined) {
        const before = await withClips(store, episode, store.production.listShots(episodeId))
        const listOutdated = () => followChange(() => listOutdatedPrompts(store, episode)) ?? []
        const formerlyOutdated = listOutdated()
        const { result, undo } = undoShotChange(store, episodeId, undoToken)
        const outdated = listOutdated().filter((shotId) => !formerlyOutdated.includes(shotId))
        const warning =
          outdated.length > 0
            ? `The prompts of these shots were written for other rows, and no clip is made with them: ${nameThem(outdated)}. Write them anew with update_shot.`
            : undefined
        return new NotedAnswer(tellChangedShots(before, await withClips(store, episode, result)), { undo, warning })
      }
      const canvas = followChange(() => findCanvas(store, episode.projectId))
      if (!replacesStoryboard && canvas && isUsersFilm(canvas.document, episode)) throw new Error(STORYBOARD_IS_USERS)
      const planned = given!.map((shot) => settleContract(readShotReferences(store, episodeId, shot)))
      const hadShots = store.production.listShots(episodeId).length > 0
      const removedClips = followChange(() => listShotClips(store, episodeId)) ?? []
      const { result: shots, undo } = replaceShots(store, episodeId, planned)
      if (!hadShots) return shots
      const note =
        removedClips.length > 0
          ? 'These clips left the film, and stay on the canvas. Put those that still fit on the new shots: sync_episode_to_canvas, shotVideos.'
          : undefined
      return new NotedAnswer(shots, { removedClips, note, undo })
    },
  }),
  create_shot: defineTool({
    description: 'Add a shot to a film. Those from its index on move up.',
    input: {
      episodeId: id,
      index: shotIndex,
      prompt: text,
      row: jsonObject.pipe(storyboardRow).optional().describe('For the storyboard: {"frame":"Ruth waves"}. Fields as in update_shot.'),
    },
    run: ({ episodeId, ...given }, { localStore: store }) =>
      addOnce(store, episodeId, given, () => {
        const { result, undo } = addShot(store, episodeId, given)
        const { shot, number: index, title, place, films, note, othersToWrite } = result
        const { id: shotId, durationSeconds, prompt } = shot
        const isOlder = followChange(() => findNewerText(store, found(findShot(store, shotId), 'Shot', shotId).episode, shotId))
        return {
          ...{ id: shotId, index, title, durationSeconds, place, films, note, undo },
          ...(isOlder && { prompt }),
          warning: [isOlder && PROMPT_HAS_TO_FOLLOW, tellOthersToWrite(othersToWrite)].filter(Boolean).join('\n') || undefined,
        }
      }),
  }),
  sync_episode_to_canvas: defineTool({
    description:
      "Lay an episode out on its project's canvas: story, script, World assets, the shots' video nodes, and their composition. Safe to repeat: what the user did there stays. Answers the compositionWindowId for export_composition.",
    input: {
      projectId: id,
      episodeId: id,
      worldId: id.optional().describe("Defaults to the project's World."),
      storyTitle: z.string().optional(),
      storyText: z.string().optional(),
      aspectRatio: videoAspectRatio.optional().describe('Of all its clips.'),
      shotVideos: z
        .array(z.object({ shotId: id, blobHash, taskId: id.optional() }))
        .optional()
        .describe('Stored videos, but none generated with a shotId.'),
    },
    run: ({ shotVideos = [], ...input }, { localStore: store }) =>
      store.write(() => {
        const result = syncEpisodeToCanvas(store, input)
        const replacedVideos = shotVideos.flatMap(({ shotId, blobHash: next }) => {
          const { blobHash = next } = findClip(store, { shotId }) ?? {}
          return blobHash === next ? [] : { shotId, blobHash }
        })
        placeShotVideos(store, input.projectId, input.episodeId, shotVideos)
        return replacedVideos.length > 0 ? { ...result, replaced: { ...result.replaced, shotVideos: replacedVideos } } : result
      }),
  }),
}
