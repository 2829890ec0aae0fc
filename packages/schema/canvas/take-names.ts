import { splitFormName } from '../entity-names'
import type { GeneratedScript, GeneratedScriptShot } from '../production/generated-script'
import { setFields } from '../production/set-fields'
import { isRecord, type JsonRecord, toRecord, toText } from '../record-reading'
import type { LocalCanvasMediaVersion } from '../records/canvas-media-version'
import { getScriptAssetCandidates } from '../scripts/mentions/mention-candidates'
import { renameInWords } from '../scripts/shots/renamed-asset'
import type { VideoGenerationData } from './node-data'
import { readStoredOrder, type VideoOrder } from './video-order/video-order'

/** What a take was ordered with. */
export interface Take {
  order: VideoOrder
  source: unknown
}

type Names = ReadonlyMap<string, string>

/** The version as it would be made now. By the name that somebody had then, its clip and its shot would mention nobody. */
export function callVersionByPresentNames(version: LocalCanvasMediaVersion, script: GeneratedScript): LocalCanvasMediaVersion {
  const { generationSnapshot: snapshot } = version
  const made = readStoredOrder(snapshot.generatedOrder)
  if (!made) return version
  const { order, source } = callTakeByPresentNames({ order: made, source: snapshot.generationSource }, script)
  return order === made ? version : { ...version, generationSnapshot: { ...snapshot, generatedOrder: order, generationSource: source } }
}

export function callTakeByPresentNames({ order, source }: Take, script: GeneratedScript): Take {
  const assets = getScriptAssetCandidates(script)
  const names = new Map(
    order.references.flatMap(({ name: told = '', entityId }): [string, string][] => {
      const name = entityId && assets.find(({ promotedEntityId }) => promotedEntityId === entityId)?.name
      if (!name || !told) return []
      // A picture of another look is called after its person.
      const former = splitFormName(name) ? told : (splitFormName(told)?.person ?? told)
      return former === name ? [] : [[former, name]]
    }),
  )
  if (names.size === 0) return { order, source }
  const references = order.references.map((reference) => ({ ...reference, name: names.get(toText(reference.name)) ?? reference.name }))
  const { promptContext, nodeGenerationSettings: settings, ...others } = toRecord(source)
  return {
    order: { ...renameInPrompts(script, order, names), references: references.map((reference) => setFields(reference)) },
    source: isRecord(source)
      ? setFields({
          ...renameInPrompts(script, others, names),
          promptContext: isRecord(promptContext) ? renameInWords(script, promptContext, names) : promptContext,
          nodeGenerationSettings: isRecord(settings) ? renameInPrompts(script, settings, names) : settings,
        })
      : source,
  }
}

/** What a clip keeps of its other takes, and of what its shot said with them, once assets of its storyboard are called otherwise. */
export function renameInOtherTakes(data: VideoGenerationData, script: GeneratedScript, names: Names): VideoGenerationData {
  const mapTakes = (takes: unknown, rename: (kept: JsonRecord) => JsonRecord) =>
    isRecord(takes) ? Object.fromEntries(Object.entries(takes).map(([blobHash, kept]) => [blobHash, rename(toRecord(kept))])) : undefined
  const renameShot = ({ replacedBy, ...words }: JsonRecord) => ({
    ...renameInWords(script, words, names),
    ...(isRecord(replacedBy) && { replacedBy: renameInPrompts(script, replacedBy, names) }),
  })
  const { settingsBeforeTake: settings, shotBesideTake: shot } = data
  return setFields({
    ...data,
    settingsBeforeTake: settings && renameInPrompts(script, settings, names),
    shotBesideTake: shot && renameInPrompts(script, shot, names),
    shotsOfTakes: mapTakes(data.shotsOfTakes, renameShot),
    unusedGenerationSettings: mapTakes(data.unusedGenerationSettings, (settings) => renameInPrompts(script, settings, names)),
  })
}

const PROMPTS = ['prompt', 'originalPrompt', 'providerPromptOverride']

function renameInPrompts<Told extends object>(script: GeneratedScript, told: Told, names: Names): Told {
  const rename = (finalPrompt: string) => renameInWords<Partial<GeneratedScriptShot>>(script, { finalPrompt }, names).finalPrompt
  const { promptContext } = toRecord(told)
  const prompts = Object.entries(told).filter(([field, text]) => PROMPTS.includes(field) && typeof text === 'string')
  return {
    ...told,
    ...Object.fromEntries(prompts.map(([field, text]) => [field, rename(text)])),
    ...(isRecord(promptContext) && { promptContext: renameInWords(script, promptContext, names) }),
  }
}
