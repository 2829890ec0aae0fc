/*
 * Declares the generation settings' requests as typed markers; both setters answer with the
 * settings, just as the getter does.
 */
import type { CloudCapability, GenerationSettings } from '#schema/records/generation-settings'
import { request } from './method'

export const settings = {
  getGeneration: request<() => Promise<GenerationSettings>>(),
  setCloudGenerationDefault: request<(enabled: boolean) => Promise<GenerationSettings>>(),
  setCloudGenerationModelDefault: request<(capability: CloudCapability, modelId: string) => Promise<GenerationSettings>>(),
}
