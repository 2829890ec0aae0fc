import { synchronizeGeneratedScriptShotDirectorPlan } from '../../production/director-plan'
import { reconcileGeneratedScriptShotLinks } from '../../production/shots/shot-links'
import { createRandomUuid } from '../../random-uuid'
import type { WorldAssetKind } from '../../records/world'
import type { TextLanguage } from '../../text-language'
import { encodeUtf8 } from '../decode-text'
import { detectMissingSpeakerAssets, detectOrphanScriptAssets } from '../mentions/dialogue-speakers'
import {
  rebindGeneratedScriptGenerationUnitAssets,
  resolveGeneratedScriptEditorialShots,
  resolveGeneratedScriptShotSourceUnitId,
} from '../../production/shots/editorial-shots'
import type { GeneratedScript, GeneratedScriptAsset, GeneratedScriptShot } from '../../production/generated-script'
import { describePerformance } from './import-duration-planning'
import { renderSourceBlock } from '../grouping/shot-grouping-plan'
import { getScriptAssetCandidates } from '../mentions/mention-candidates'
import { cleanCell } from './spreadsheet-headers'

/** A text model names the characters, scenes and props of an imported storyboard, whose rows stay as they are. */

export interface SpreadsheetAssetAuditRequest {
  prompt: string
  sourceText: string
  locale: TextLanguage
  shotPlanningMode: 'fixed'
  targetShotCount: number
  responseMode: 'spreadsheet_asset_audit'
}

// Node and the page both have it, but neither's types are known here.
declare const console: { warn(message: string): void }

const LEGACY_PROVISIONAL_SUMMARY = /^(?:从 Excel 分镜识别，出现在镜头 |Detected from the Excel storyboard in shot\(s\) )/u
const ASSET_ID_LENGTH = 48

export function createScriptSpreadsheetAssetAuditRequest(script: GeneratedScript, locale: TextLanguage): SpreadsheetAssetAuditRequest {
  return {
    prompt: createScriptSpreadsheetAssetAuditPrompt(locale),
    sourceText: renderScriptSpreadsheetAssetAuditSource(script),
    locale,
    shotPlanningMode: 'fixed',
    targetShotCount: resolveGeneratedScriptEditorialShots(script).length,
    responseMode: 'spreadsheet_asset_audit',
  }
}

/** The prefix tells who asks for the audit. */
export function createScriptSpreadsheetAssetAuditRunId(prefix: string): string {
  return `${prefix}:spreadsheet-asset-audit:${createRandomUuid()}`
}

function createScriptSpreadsheetAssetAuditPrompt(locale: TextLanguage): string {
  if (locale === 'en') {
    return [
      'Audit the world assets of a locked imported storyboard. Read every [SOURCE_UNIT_id] block from the first to the last before you answer.',
      'List in characters, scenes, and props everything that the shots need to look the same from shot to shot: every person or creature who is seen, speaks, or acts, every distinct location, and every object that is held, used, handed over, or shown in close-up.',
      'Name each asset as the storyboard names it, once, with its other names as aliases. Give each a visual description and an image prompt of its lasting appearance, and each character its clothing as well, as far as the rows support them.',
      'Return one shot for each [SOURCE_UNIT_id] block, in the same order and number, with its sourceUnitId, and list in its requiredAssetNames the names of all assets that this shot needs, spelled exactly as in your lists.',
      'Do not add, remove, merge, split, reorder, or rewrite shots, and change no duration.',
    ].join('\n')
  }
  return [
    '为已锁定的导入分镜审核世界资产。作答前必须从头到尾读完每个 [SOURCE_UNIT_id] 区块。',
    '在 characters、scenes、props 中列出所有需要跨镜头保持一致的内容：每个出镜、说话或有动作的人物或生物，每个不同的地点，每件被拿起、使用、交接或以特写呈现的物件。',
    '每项资产只列一次，沿用分镜中的名称，其他称呼写入别名；以分镜内容为依据，写出其长期外观的视觉描述与图像提示词，角色还要写出服装。',
    '每个 [SOURCE_UNIT_id] 区块对应返回一个镜头，顺序与数量完全一致，并带上其 sourceUnitId；在 requiredAssetNames 中列出该镜头需要的全部资产名称，写法必须与资产列表完全一致。',
    '不得新增、删除、合并、拆分、重排或改写镜头，不得改动时长。',
  ].join('\n')
}

/** The storyboard's rows as the auditing model reads them. */
function renderScriptSpreadsheetAssetAuditSource(script: GeneratedScript): string {
  return resolveGeneratedScriptEditorialShots(script)
    .map((shot) => {
      const sourceUnitId = resolveGeneratedScriptShotSourceUnitId(shot)
      return renderSourceBlock(`[SOURCE_UNIT_${sourceUnitId}]`, {
        sourceUnitId,
        displayShotIndex: shot.index,
        durationSeconds: shot.durationSeconds,
        editorialDurationSeconds: shot.editorialDurationSeconds ?? shot.durationSeconds,
        visualDescription: shot.visualDescription,
        ...describePerformance(shot),
      })
    })
    .join('\n\n')
}

/** Adds the assets that the audit found, and binds each row to those it needs. Names that fit no or several assets are dropped. */
export function mergeScriptSpreadsheetAssetAudit(imported: GeneratedScript, audited: GeneratedScript): GeneratedScript {
  const cleaned = removeLegacyScriptSpreadsheetAssetCandidates(imported)
  const script = {
    ...cleaned,
    characters: mergeSpreadsheetAssetCollection(cleaned.characters, audited.characters, 'character'),
    scenes: mergeSpreadsheetAssetCollection(cleaned.scenes, audited.scenes, 'scene'),
    props: mergeSpreadsheetAssetCollection(cleaned.props, audited.props, 'prop'),
  }
  const assets = getScriptAssetCandidates(script).map((asset) => ({ ...asset, key: normalizeAssetName(asset.name) }))
  const auditedByUnit = new Map(audited.shots.map((shot) => [shot.sourceUnitId, shot]))
  const auditedByIndex = new Map(audited.shots.map((shot) => [shot.index, shot]))
  const rows = resolveGeneratedScriptEditorialShots(cleaned).map((shot) => {
    const auditedShot = auditedByUnit.get(resolveGeneratedScriptShotSourceUnitId(shot)) ?? auditedByIndex.get(shot.index)
    const names = new Set([...(shot.requiredAssetNames ?? []), ...(auditedShot?.requiredAssetNames ?? [])])
    const required = [...names].flatMap((name) => {
      const key = normalizeAssetName(name)
      const named = assets.filter((asset) => asset.key === key)
      return named.length === 1 ? named : []
    })
    return synchronizeGeneratedScriptShotDirectorPlan({
      ...shot,
      requiredAssetNames: required.map(({ name }) => name),
      referencedAssetIds: required.map(({ id }) => id),
    })
  })
  const result = rebindGeneratedScriptGenerationUnitAssets(script, rows)
  reportGaps(result)
  return result
}

/** Older imports made stand-ins for assets, which the audit replaces. */
export function removeLegacyScriptSpreadsheetAssetCandidates(script: GeneratedScript): GeneratedScript {
  const legacy = getScriptAssetCandidates(script).filter(isLegacySpreadsheetProvisionalAsset)
  if (legacy.length === 0) return script
  const names = new Set(legacy.map(({ name }) => normalizeAssetName(name)))
  const ids = new Set(legacy.map(({ id }) => id))
  const withoutLegacy = (assets: GeneratedScriptAsset[]) => assets.filter((asset) => !legacy.includes(asset))
  const shots = script.shots.map((shot): GeneratedScriptShot => {
    const requiredAssetNames = shot.requiredAssetNames?.filter((name) => !names.has(normalizeAssetName(name)))
    const referencedAssetIds = shot.referencedAssetIds.filter((id) => !ids.has(id))
    const changed =
      requiredAssetNames?.length !== shot.requiredAssetNames?.length || referencedAssetIds.length !== shot.referencedAssetIds.length
    return changed ? synchronizeGeneratedScriptShotDirectorPlan({ ...shot, requiredAssetNames, referencedAssetIds }) : shot
  })
  return reconcileGeneratedScriptShotLinks({
    ...script,
    characters: withoutLegacy(script.characters),
    scenes: withoutLegacy(script.scenes),
    props: withoutLegacy(script.props),
    shots,
  })
}

/** An asset that the script has already wins over an audited one of the same name. */
export function mergeSpreadsheetAssetCollection(
  imported: readonly GeneratedScriptAsset[],
  audited: readonly GeneratedScriptAsset[],
  kind: WorldAssetKind,
): GeneratedScriptAsset[] {
  const merged = [...imported]
  const names = new Set(imported.map(({ name }) => normalizeAssetName(name)))
  const ids = new Set(imported.map(({ id }) => id))
  for (const asset of audited) {
    const key = normalizeAssetName(asset.name)
    if (key === '' || names.has(key)) continue
    const name = cleanAssetName(asset.name)
    const id = asset.id && !ids.has(asset.id) ? asset.id : `script_${kind}_${safeAssetId(name)}_${merged.length}`
    const appearance = [asset.visualDescription, asset.clothing].map(cleanCell).filter(Boolean).join(' ')
    merged.push({ ...asset, id, kind, name, imagePrompt: cleanCell(asset.imagePrompt) || appearance })
    names.add(key)
    ids.add(id)
  }
  return merged
}

function isLegacySpreadsheetProvisionalAsset({ summary }: GeneratedScriptAsset): boolean {
  return LEGACY_PROVISIONAL_SUMMARY.test(summary)
}

function normalizeAssetName(name: string): string {
  return cleanAssetName(name).toLowerCase()
}

function cleanAssetName(name: string): string {
  return cleanCell(name)
    .replace(/^[@＠]+/u, '')
    .trim()
}

function safeAssetId(name: string): string {
  return Array.from(encodeUtf8(name), (byte) => byte.toString(16).padStart(2, '0'))
    .join('')
    .slice(0, ASSET_ID_LENGTH)
}

function reportGaps(script: GeneratedScript): void {
  const speakers = detectMissingSpeakerAssets(script)
  if (speakers.length > 0) {
    console.warn(`[script-asset-audit] ${speakers.length} dialogue speaker(s) have no character asset: ${speakers.join(', ')}`)
  }
  const orphans = detectOrphanScriptAssets(script).map(({ kind, name }) => `${kind}:${name}`)
  if (orphans.length > 0) {
    console.warn(`[script-asset-audit] ${orphans.length} audited asset(s) are never mentioned in any shot: ${orphans.join(', ')}`)
  }
}
