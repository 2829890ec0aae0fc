import type { AssetDescriptionResult } from '#schema/generation/results'
import type { AssetDescriptionRequest } from '#schema/generation/text-requests'
import { clamp } from '#schema/record-reading'
import {
  ASSET_DESCRIPTION_ORGANIZER_SYSTEM_PROMPT,
  buildAssetDescriptionOrganizerPrompt,
  normalizeAssetDescriptionOrganization,
} from '#schema/scripts/assets/asset-organizer'
import { parseJsonObject } from '../client/answer-reading'
import { objectOf, STRING } from '../client/response-schema'
import type { TextModel } from '../client/text-model'

export async function organizeAssetDescription(model: TextModel, request: AssetDescriptionRequest): Promise<AssetDescriptionResult> {
  const text = await model.ask({
    purpose: 'organize asset description',
    system: ASSET_DESCRIPTION_ORGANIZER_SYSTEM_PROMPT,
    user: buildAssetDescriptionOrganizerPrompt(request),
    temperature: 0.15,
    tokenBudget: clamp(model.maxOutputTokens, 1024, 4096),
    schema: objectOf({ visualDescription: STRING, imagePrompt: STRING }),
    describesAnswer: true,
  })
  return {
    ...model.receipt,
    organizedAt: new Date().toISOString(),
    ...normalizeAssetDescriptionOrganization(parseJsonObject(text), request),
  }
}
