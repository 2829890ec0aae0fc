import { CLOUD_CAPABILITIES } from '#schema/records/generation-settings'
import { answer, type Handlers } from '../../platform/bridge'
import type { StoreSettings } from '../store-settings'
import { requireOneOf, requireString } from './argument-readers'
import { byInput } from './request-forms'

export function settingsRequests(settings: StoreSettings): Handlers<'settings'> {
  return {
    getGeneration: () => settings.getGenerationSettings(),
    setCloudGenerationDefault: byInput(
      (enabled) => {
        if (typeof enabled !== 'boolean') throw new Error('Cloud generation default must be a boolean.')
        return enabled
      },
      (enabled) => settings.setCloudGenerationDefault(enabled),
    ),
    setCloudGenerationModelDefault: answer(
      (capability, modelId) => [
        requireOneOf(CLOUD_CAPABILITIES, capability, 'Cloud generation capability must be text, image, or video.'),
        requireString(modelId, 'Cloud generation model id'),
      ],
      (capability, modelId) => settings.setCloudGenerationModelDefault(capability, modelId),
    ),
  }
}
