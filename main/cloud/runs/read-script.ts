import { normalizeGeneratedScriptDirectorBible } from '#schema/production/director-bible'
import type { GeneratedScript } from '#schema/production/generated-script'
import { normalizeGeneratedScriptShotLinks } from '#schema/production/shots/shot-links'
import { isRecord, type JsonRecord, readString, toList, toRecord, toTexts } from '#schema/record-reading'
import type { ScriptShotGroupingPlan } from '#schema/scripts/grouping/shot-grouping-plan'
import { CloudGenerationError } from '../api/cloud-generation-error'

type ScriptLists = Pick<GeneratedScript, 'characters' | 'scenes' | 'props' | 'shots'>

/** The service has normalised its script already, so assets and shots pass as they come. */
export function readGeneratedScript({ script: sent }: JsonRecord): GeneratedScript {
  if (!isRecord(sent)) throw new CloudGenerationError('Cloud script generation task succeeded without a script object.')
  const [title, summary] = [readString(sent, 'title'), readString(sent, 'summary')]
  const records = (key: string) => toList(sent[key]).filter(isRecord)
  const shots = records('shots').map((shot) => ({ ...shot, referencedAssetIds: toTexts(shot.referencedAssetIds) }))
  if (!title || !summary || shots.length === 0) {
    const facts = { code: 'SCRIPT_STORYBOARD_INVALID', category: 'provider', retryable: true }
    throw new CloudGenerationError('Cloud script generation task returned an incomplete script.', facts)
  }
  const lists = { characters: records('characters'), scenes: records('scenes'), props: records('props'), shots } as unknown as ScriptLists
  const script = {
    title,
    summary,
    genre: readString(sent, 'genre'),
    durationSuggestion: readString(sent, 'durationSuggestion'),
    tone: readString(sent, 'tone'),
    storyContext: readStoryContext(toRecord(sent.storyContext)),
    ...lists,
  }
  return {
    ...script,
    ...(isRecord(sent.directorBible) && { directorBible: normalizeGeneratedScriptDirectorBible(sent.directorBible, script) }),
    ...(Array.isArray(sent.shotLinks) && { shotLinks: normalizeGeneratedScriptShotLinks(sent.shotLinks, script.shots) }),
  }
}

export function readScriptShotGroupingPlan({ shot_grouping_plan: plan }: JsonRecord): ScriptShotGroupingPlan {
  if (isRecord(plan) && Array.isArray(plan.groups)) return { ...plan, groups: plan.groups }
  throw new CloudGenerationError('Cloud script shot grouping task succeeded without a grouping plan.')
}

function readStoryContext(context: JsonRecord): GeneratedScript['storyContext'] {
  const [setting, visualStyle] = [readString(context, 'setting'), readString(context, 'visualStyle')]
  const narrativeConstraints = toTexts(context.narrativeConstraints)
  return setting && visualStyle && narrativeConstraints.length > 0 ? { setting, visualStyle, narrativeConstraints } : undefined
}
