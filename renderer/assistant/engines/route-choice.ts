/*
 * Works out which engine and model answer a request, from the user's picks, the conversation's
 * route and the engines on offer. resolveRouteChoice merges these into a complete RouteChoice,
 * which the other functions test for problems, name or turn into the AssistantRoute form. In a
 * RouteChoice the model is one string, in an AssistantRoute it is a source with an optional model
 * id.
 */
import type { AssistantRoute } from '#schema/records/assistant-conversation'
import {
  type AgentId,
  type AssistantEngineInfo,
  type BuiltinEngineInfo,
  type CloudAssistantModel,
  isCustomAgentId,
  type LocalAgentInfo,
} from '#schema/records/assistant-engines'
import type { Translate } from '../../foundation/texts/i18n'

/**
 * The cloud form carries the model id after the colon, so one string can serve as the value of a
 * select entry.
 */
export type ModelChoice = 'local_byok' | `cloud:${string}`

/** Who answers the next request, and whether they may change the project. */
export interface RouteChoice {
  engine: AgentId
  /** Of the built-in engine; kept while another engine is chosen. */
  choice: ModelChoice
  /**
   * False unless the user or the conversation says otherwise.
   */
  editable: boolean
}

type Engines = readonly AssistantEngineInfo[]

export const findBuiltin = (engines: Engines) => engines.find((engine): engine is BuiltinEngineInfo => engine.transport === 'builtin')

export const listLocalAgents = (engines: Engines) => engines.filter((engine): engine is LocalAgentInfo => engine.transport !== 'builtin')

/**
 * Empty when there is no built-in engine or it reports no cloud, so callers can search it without
 * a check.
 */
export const listCloudModels = (engines: Engines) => findBuiltin(engines)?.cloud?.models ?? []

/**
 * A configured agent is listed even if it isn't installed, so that its state can be seen.
 */
export const isVisibleAssistantEngine = ({ installed, configured }: LocalAgentInfo) => installed || configured === true

/**
 * The engine is tested too because a cloud choice stays in the route while a local agent is
 * selected.
 */
export const isCloudRoute = ({ engine, choice }: RouteChoice) => engine === 'builtin' && choice !== 'local_byok'

export function findCloudModel(route: RouteChoice, engines: Engines): CloudAssistantModel | undefined {
  return isCloudRoute(route) ? listCloudModels(engines).find(({ model_id }) => route.choice === `cloud:${model_id}`) : undefined
}

/**
 * Prefers the first agent that is installed and available, then the first installed one, then the
 * built-in engine. With A installed but unavailable and B installed and available, B is taken
 * although A comes first.
 */
function defaultAssistantEngine(engines: Engines): AgentId {
  const installed = listLocalAgents(engines).filter((agent) => agent.installed)
  return (installed.find(({ availability }) => availability === 'available') ?? installed[0])?.id ?? 'builtin'
}

/** What the user has chosen holds over the route of the conversation, and that over the defaults. */
export function resolveRouteChoice(
  chosen: Partial<RouteChoice>,
  current: AssistantRoute | null | undefined,
  engines: Engines,
): RouteChoice {
  // Each field falls back on its own, so a pick of the engine alone keeps the rest. The
  // conversation's model counts only if its engine is built in; a route of a local agent names no
  // source, and choiceOf would read that as 'local_byok'.
  return {
    engine: chosen.engine ?? current?.engine ?? defaultAssistantEngine(engines),
    choice: chosen.choice ?? (current?.engine === 'builtin' ? choiceOf(current) : defaultChoice(engines)),
    editable: chosen.editable ?? current?.editable ?? false,
  }
}

export function toAssistantRoute(route: RouteChoice, engines: Engines): AssistantRoute {
  const { engine, editable } = route
  // Source and model belong to the built-in engine and are left out for the others.
  if (engine !== 'builtin') return { engine, editable }
  if (!isCloudRoute(route)) return { engine, editable, source: 'local_byok' }
  const model = findCloudModel(route, engines)
  // If the model is no longer offered, the route still says 'cloud' but carries neither id nor
  // pricing version.
  return { engine, editable, source: 'cloud', ...(model && { cloudModelId: model.model_id, pricingVersion: model.pricing_version }) }
}

/** Why nobody could answer on this route, as the runtime's code for it. */
export function findRouteProblem(route: RouteChoice, engines: Engines): string | undefined {
  const builtin = findBuiltin(engines)
  // The built-in engine's own cloud error, if there is one, takes precedence over the general
  // code.
  if (isCloudRoute(route)) return findCloudModel(route, engines)?.available ? undefined : (builtin?.cloudError ?? 'AGENT_CLOUD_UNAVAILABLE')
  if (route.engine === 'builtin') return builtin?.textModel ? undefined : 'AGENT_MODEL_CONFIGURATION_REQUIRED'
  return engines.some(({ id, availability }) => id === route.engine && availability === 'available') ? undefined : 'AGENT_NOT_AVAILABLE'
}

/**
 * Fixed ids are translated, while a custom agent goes by the name in its entry, or a general name
 * once that entry is gone.
 */
export function engineName(id: AgentId, engines: Engines, t: Translate): string {
  if (!isCustomAgentId(id)) return t(`assistantRuntime.${id}`)
  return listLocalAgents(engines).find((agent) => agent.id === id)?.name ?? t('assistantRuntime.connections.customName')
}

const choiceOf = ({ source, cloudModelId = '' }: AssistantRoute): ModelChoice =>
  source === 'cloud' ? `cloud:${cloudModelId}` : 'local_byok'

function defaultChoice(engines: Engines): ModelChoice {
  // Cloud is the default only if the engine says so and a model is available; otherwise this is
  // false or undefined.
  const model = findBuiltin(engines)?.defaultSource === 'cloud' && listCloudModels(engines).find(({ available }) => available)
  return model ? `cloud:${model.model_id}` : 'local_byok'
}
