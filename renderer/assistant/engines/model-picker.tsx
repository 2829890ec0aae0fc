/*
 * Offers cloud models, the user's own model and local agents in one select and reports the pick as
 * a partial route. The current route is encoded into a select value, and choose decodes the new
 * value back into the fields that change. Which entries exist and which can be picked comes from
 * the engine list.
 */
import type { AgentId, AssistantEngineInfo } from '#schema/records/assistant-engines'
import { Select, SelectContent, SelectGroup, SelectItem, SelectLabel, SelectTrigger, Skeleton } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { PANEL_MARKS } from '../dock/dock-state'
import {
  engineName,
  findBuiltin,
  findCloudModel,
  isCloudRoute,
  isVisibleAssistantEngine,
  listCloudModels,
  listLocalAgents,
  type ModelChoice,
  type RouteChoice,
} from './route-choice'

interface ModelPickerProps {
  route: RouteChoice
  engines: readonly AssistantEngineInfo[]
  /**
   * While this is true a skeleton is shown, as names and entries can't be derived yet.
   */
  loading: boolean
  /**
   * Disables the select, and its tooltip then explains that the settings are fixed instead of
   * naming the model.
   */
  locked: boolean
  /**
   * Receives only the fields that the pick decides, to be merged by the caller.
   */
  onChange: (chosen: Partial<RouteChoice>) => void
}

/**
 * Tells agents from models within the same list of values: 'engine:codex' is cut after seven
 * characters and gives the engine 'codex', while 'cloud:…' and 'local_byok' are model choices as
 * they stand.
 */
const ENGINE_PREFIX = 'engine:'

export function AssistantModelPicker({ route, engines, loading, locked, onChange }: ModelPickerProps) {
  const { t } = useI18n()
  // This return has to stay below the hook call, so that the hooks run alike on each render.
  if (loading) return <Skeleton className="h-7 w-32" />
  const textModel = findBuiltin(engines)?.textModel
  const cloudModels = listCloudModels(engines)
  // An agent that is shown need not be usable; unless its availability is 'available' its entry is
  // disabled and states why.
  const agents = listLocalAgents(engines).filter(isVisibleAssistantEngine)
  // A cloud model that is no longer listed is labelled with the general term, as is an own model
  // without a name.
  const modelName = isCloudRoute(route)
    ? (findCloudModel(route, engines)?.model_name ?? t('assistantRuntime.cloudModel'))
    : (textModel ?? t('assistantRuntime.byokModel'))
  const label = route.engine === 'builtin' ? modelName : engineName(route.engine, engines, t)

  // Picking an agent leaves the model choice out, so it isn't overwritten; picking a model also
  // switches back to the built-in engine.
  function choose(value: string) {
    if (value.startsWith(ENGINE_PREFIX)) onChange({ engine: value.slice(ENGINE_PREFIX.length) as AgentId })
    // The hidden field that a select has in a form reports an empty value when its option goes.
    else if (value) onChange({ engine: 'builtin', choice: value as ModelChoice })
  }

  return (
    <Select
      variant="plain"
      size="sm"
      disabled={locked}
      value={route.engine === 'builtin' ? route.choice : ENGINE_PREFIX + route.engine}
      onValueChange={choose}
    >
      <SelectTrigger
        aria-label={t('assistantRuntime.modelSource')}
        title={locked ? t('assistantRuntime.fixedSettings') : label}
        className="w-auto max-w-56 min-w-0 gap-1"
      >
        <span className="truncate">{label}</span>
      </SelectTrigger>
      <SelectContent {...PANEL_MARKS} side="top" className="max-w-80">
        {cloudModels.length > 0 && (
          <SelectGroup>
            <SelectLabel>{t('assistantRuntime.cloudModel')}</SelectLabel>
            {cloudModels.map(({ model_id, model_name, available }) => (
              <SelectItem key={model_id} value={`cloud:${model_id}`} disabled={!available}>
                {model_name}
              </SelectItem>
            ))}
          </SelectGroup>
        )}
        <SelectGroup>
          <SelectLabel>{t('assistantRuntime.byokModel')}</SelectLabel>
          <SelectItem value="local_byok" disabled={!textModel}>
            {textModel ?? t('assistantRuntime.configuration_required')}
          </SelectItem>
        </SelectGroup>
        {agents.length > 0 && (
          <SelectGroup>
            <SelectLabel>{t('assistantRuntime.localAssistants')}</SelectLabel>
            {agents.map(({ id, availability }) => (
              <SelectItem key={id} value={ENGINE_PREFIX + id} disabled={availability !== 'available'}>
                {engineName(id, engines, t)}
                {availability !== 'available' && (
                  <span className="ml-2 text-xs text-fg-muted">{t(`assistantRuntime.${availability}`)}</span>
                )}
              </SelectItem>
            ))}
          </SelectGroup>
        )}
      </SelectContent>
    </Select>
  )
}
