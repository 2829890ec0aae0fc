import type { GeneratedScript } from '../../production/generated-script'
import { setFields } from '../../production/set-fields'
import type { EpisodeShotReconciliation, EpisodeShotReconciliationInput } from '../../production/shots/shot'
import { syncScriptShotAssetReferences } from '../../scripts/mentions/script-asset-mentions'
import { editScript } from '../../scripts/shots/storyboard-edits'
import { type ContinuityIssue, downgradeUnstitchableContinuityLinks, materializeSelectiveShotContinuity } from '../generation-inputs/index'
import { generatedScriptToShotInputs } from '../production-shots'

interface PreparedEpisode {
  script: GeneratedScript
  shots: EpisodeShotReconciliationInput['shots']
  downgraded: readonly ContinuityIssue[]
}

/** Gives each shot of a script its production shot. */
export async function reconcileScriptWithEpisode(
  store: { reconcileEpisodeShots(input: EpisodeShotReconciliationInput): Promise<EpisodeShotReconciliation> },
  episode: Omit<EpisodeShotReconciliationInput, 'shots'>,
  given: GeneratedScript,
) {
  const prepared = prepareEpisode(given)
  const reconciled = await store.reconcileEpisodeShots({ ...episode, shots: prepared.shots })
  return { ...joinEpisodeShots(prepared, reconciled), archivedShotIds: reconciled.archivedShotIds }
}

/** The script as clips are made from it. */
export function prepareEpisode(given: GeneratedScript): PreparedEpisode {
  const { script, downgraded } = stitch(syncScriptShotAssetReferences(given).script)
  return { script, downgraded, shots: tellShots(script) }
}

/** What an episode stores of a script's shots, or of some of them. */
export function tellEpisodeShots(script: GeneratedScript, onlyIds?: readonly string[]): PreparedEpisode['shots'] {
  const wanted = onlyIds && new Set(onlyIds)
  const asked = wanted ? { ...script, shots: script.shots.filter(({ id }) => wanted.has(id)) } : script
  return tellShots(syncScriptShotAssetReferences(asked).script)
}

function tellShots(script: GeneratedScript): PreparedEpisode['shots'] {
  const inputs = generatedScriptToShotInputs(script)
  return script.shots.map(({ id }, position) => ({ ...inputs[position]!, sourceScriptShotId: id }))
}

/** The script with its production shots. What the storyboard says of them stays, since that is what the user has seen. */
export function joinEpisodeShots(
  { script: prepared, shots, downgraded }: PreparedEpisode,
  { items, suppressedSourceScriptShotIds: suppressed }: Pick<EpisodeShotReconciliation, 'items' | 'suppressedSourceScriptShotIds'>,
) {
  const told = new Map(
    shots.map(({ referencePolicy: _references, generationContract: _contract, ...shot }) => [shot.sourceScriptShotId, shot]),
  )
  const productionShots = new Map(items.map(({ sourceScriptShotId: id, shot }) => [id, { ...shot, ...told.get(id) }]))
  const known = {
    ...prepared,
    shots: prepared.shots.map((shot) => ({ ...shot, ...setFields({ productionShotId: productionShots.get(shot.id)?.id }) })),
  }
  const withoutSuppressed = (script: GeneratedScript) => ({ ...script, shots: script.shots.filter(({ id }) => !suppressed.includes(id)) })
  const after = stitch(suppressed.length > 0 ? editScript(known, withoutSuppressed) : known)
  const seams = [...downgraded, ...after.downgraded].map(({ fromShotIndex, toShotIndex }) => `${fromShotIndex}→${toShotIndex}`)
  return { script: after.script, productionShots, downgradedSeams: [...new Set(seams)] }
}

function stitch(given: GeneratedScript) {
  const { script, downgraded } = downgradeUnstitchableContinuityLinks(given)
  return { script: materializeSelectiveShotContinuity(script), downgraded }
}
