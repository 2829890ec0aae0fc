import { isUnconfirmedCloudFailure } from '#schema/canvas/generation-state/cloud-task-recovery'
import { failureMessage } from '#schema/generation/technical-message'
import type { ScriptGenerationRequest } from '#schema/generation/text-requests'
import { type GeneratedScript, type GeneratedScriptAsset, pickShotContent } from '#schema/production/generated-script'
import { setFields } from '#schema/production/set-fields'
import { fingerprint } from '../../db'
import type { ProductionServices } from '../production-services'
import { collectOnce } from './repeated-calls'

type DraftServices = Pick<ProductionServices, 'localStore' | 'capabilityService'>

/**
 * The whole draft, which is asked for after the short one, is the same and costs nothing more. An order is known by what the agent has
 * asked, from which the language follows: stored drafts are found by that.
 */
export async function collectScriptDraft(
  services: DraftServices,
  request: ScriptGenerationRequest,
  language: Pick<ScriptGenerationRequest, 'locale' | 'readerLanguage'>,
  view: 'summary' | 'full',
  callerHasGone: AbortSignal,
): Promise<object> {
  const { localStore: store } = services
  const key = fingerprint({ request, userId: store.getAccessContext().userId })
  const known = view === 'full' && store.settings.findSummarizedScript(key)
  if (known) return known
  const draft = await collectOnce(store, key, callerHasGone, () => writeDraft(services, key, { ...request, ...language }))
  if (view === 'full') return draft
  store.settings.keepSummarizedScript(key, draft)
  return { script: summarizeScript(draft.script) }
}

/** What the shots and assets of a film are stored from. */
function summarizeScript({ title, summary, tone, characters = [], scenes = [], props = [], shots = [] }: Partial<GeneratedScript>) {
  const describe = ({ name, gender, summary: role, visualDescription, voiceDirection }: GeneratedScriptAsset) =>
    setFields({ name, gender, summary: role === visualDescription ? undefined : role, visualDescription, voiceDirection })
  return {
    ...{ title, summary, tone, characters: characters.map(describe), scenes: scenes.map(describe), props: props.map(describe) },
    shots: shots.map((shot) => {
      const { index, durationSeconds, requiredAssetNames, directorPlan } = shot
      const place = directorPlan?.sceneLocation
      return setFields({
        index,
        durationSeconds,
        ...pickShotContent(shot),
        requiredAssetNames,
        ...(place && { directorPlan: { sceneLocation: place } }),
      })
    }),
  }
}

/** The cloud goes on writing when the program or the network ends, so its task is followed and no other ordered. */
async function writeDraft({ localStore: { settings }, capabilityService }: DraftServices, key: string, request: ScriptGenerationRequest) {
  const cloudTaskId = settings.findAgentDraft(key)
  const order: ScriptGenerationRequest = cloudTaskId ? { ...request, generationMode: 'cloud', cloudTaskId } : request
  try {
    return await capabilityService.generateScript(order, ({ taskId }) => taskId && settings.noteAgentDraft(key, taskId))
  } catch (error) {
    if (!isUnconfirmedCloudFailure(failureMessage(error))) settings.noteAgentDraft(key, undefined)
    throw error
  }
}
