import {
  isSceneAssetCompatibleWithLocation,
  namePlannedPlace,
  readPlace,
  stripCollisionSuffix,
} from '#schema/scripts/mentions/scene-location'
import { findWords, foldWords } from '#schema/prompts/mentions/asset-name-search'
import { resolveGeneratedScriptShotDirectorPlan } from '#schema/production/director-plan'
import type { GeneratedScriptMentionRef, GeneratedScriptShot } from '#schema/production/generated-script'
import { toTexts } from '#schema/record-reading'

interface SceneLabelInput {
  shots: readonly GeneratedScriptShot[]
  sceneNames: readonly string[]
  fallbackLabel: string
}

interface KnownScene {
  name: string
  matchForm: string
}

/** The scene of each shot. One that names none takes that of its neighbours, unless they disagree. */
export function resolveGeneratedScriptShotSceneLabels({ shots, sceneNames, fallbackLabel }: SceneLabelInput): string[] {
  // A longer name is tried before a shorter one that it contains.
  const scenes = toTexts(sceneNames)
    .sort((first, second) => foldWords(second).length - foldWords(first).length)
    .map((name) => ({ name, matchForm: foldWords(stripCollisionSuffix(name)) }))
    .filter(({ matchForm }) => matchForm !== '')
  const explicit = shots.map((shot) => resolveExplicitShotSceneName(shot, scenes))
  return explicit.map((label, position) => {
    if (label) return label
    const before = explicit.slice(0, position).findLast(Boolean)
    const after = explicit.slice(position + 1).find(Boolean)
    return before && after && before !== after ? fallbackLabel : (before ?? after ?? fallbackLabel)
  })
}

function resolveExplicitShotSceneName(shot: GeneratedScriptShot, scenes: readonly KnownScene[]): string | null {
  // Where its prompt has read that a rewritten picture plays.
  const isNew = ({ kind, label }: GeneratedScriptMentionRef) => kind === 'scene' && !shot.requiredAssetNames?.includes(label)
  const read = shot.newPlaceNames && shot.finalPromptMentionRefs?.find(isNew)
  if (read) return read.label
  const plan = resolveGeneratedScriptShotDirectorPlan(shot)
  const continuity = shot.generationContract?.continuity
  const place = foldWords(namePlannedPlace(plan.sceneLocation))
  const named = place && scenes.find(({ matchForm }) => isPlaceItself(place, matchForm))
  if (named) return named.name
  const mentioned = (shot.mentionRefs ?? []).filter(({ kind }) => kind === 'scene').map(({ label }) => label)
  const candidates = [
    plan.sceneLocation,
    ...(shot.requiredAssetNames ?? []),
    ...mentioned,
    shot.visualDescription,
    ...[plan.sceneBeat, plan.openingFrame, plan.actionProgression, plan.closingFrame, plan.blocking, plan.composition],
    ...[continuity?.incomingState, continuity?.outgoingState],
  ]
  for (const candidate of candidates) {
    const text = foldWords(candidate)
    const scene = scenes.find(({ matchForm }) => findWords(text, matchForm).length > 0)
    if (scene) return scene.name
  }
  return readPlace(plan.sceneLocation || (mentioned[0] ?? '')) || null
}

/** The hut is the place in "hut by the river", the kitchen in "Hill House kitchen", and the mill in "河边的磨坊". */
function isPlaceItself(place: string, scene: string): boolean {
  return /\p{Script=Han}/u.test(place) ? place.endsWith(scene) : isSceneAssetCompatibleWithLocation(place, scene)
}
