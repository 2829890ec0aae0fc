import type { GeneratedScript, GeneratedScriptShot } from '../../production/generated-script'
import { setFields } from '../../production/set-fields'
import { findNonOverlappingAssetNames } from '../../prompts/mentions/asset-name-search'
import type { VideoPromptContext } from '../../prompts/video/video-prompt-context'
import { toText, toTexts } from '../../record-reading'
import { listOwnNames } from '../mentions/own-names'

export type VideoProductionQualityContext = Pick<
  VideoPromptContext,
  'expectedCharacterNames' | 'acceptanceCriteria' | 'spatialBlocking' | 'physicalConstraints'
>

const present = (texts: readonly unknown[]) => texts.map(toText).filter(Boolean)

/** What a shot's video must show, for its prompt and for the review of the result. */
export function createVideoProductionQualityContext(script: GeneratedScript, shot: GeneratedScriptShot): VideoProductionQualityContext {
  const visibleIds = resolveVisibleShotAssetIds(script, shot)
  const names = present(script.characters.filter(({ id }) => visibleIds.has(id)).map(({ name }) => name))
  const constraints = toTexts(shot.directorPlan?.physicalConstraints)
  return setFields({
    expectedCharacterNames: names.length > 0 ? names : undefined,
    acceptanceCriteria: toText(shot.acceptanceCriteria) || undefined,
    spatialBlocking: present([shot.directorPlan?.composition, shot.directorPlan?.blocking]).join('；') || undefined,
    physicalConstraints: constraints.length > 0 ? constraints : undefined,
  })
}

/** A final prompt also names what is only talked about, so there only mentions count. */
function resolveVisibleShotAssetIds(script: GeneratedScript, shot: GeneratedScriptShot): Set<string> {
  const candidates = [...script.characters, ...script.scenes, ...script.props].flatMap((asset) =>
    present(listOwnNames(asset)).map((label) => ({ id: asset.id, label })),
  )
  const plan = shot.directorPlan
  const description = present([
    shot.visualDescription,
    ...[plan?.composition, plan?.blocking, plan?.openingFrame, plan?.actionProgression, plan?.closingFrame],
    ...(shot.timelineSegments ?? []).flatMap((segment) => [segment.visualDescription, segment.performance]),
  ]).join('\n')
  return new Set([
    ...resolveAssetIdsFromText(description, candidates, false),
    ...resolveAssetIdsFromText(toText(shot.finalPrompt), candidates, true),
  ])
}

function resolveAssetIdsFromText(text: string, candidates: { id: string; label: string }[], explicitMentionsOnly: boolean): string[] {
  const labels = candidates.map(({ label }) => label)
  return findNonOverlappingAssetNames(text, labels)
    .filter(({ explicit }) => explicit || !explicitMentionsOnly)
    .flatMap((found) => candidates.find(({ label }) => label === found.label)?.id ?? [])
}
