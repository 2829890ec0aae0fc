export const CLOUD_CAPABILITIES = ['text', 'image', 'video'] as const
export type CloudCapability = (typeof CLOUD_CAPABILITIES)[number]

/** Whether new generations go to the cloud or to the user's own providers, and with which cloud models. */
export interface GenerationSettings {
  /** An account is signed in. */
  cloudGenerationAllowed: boolean
  cloudGenerationDefaultEnabled: boolean
  cloudModelDefaults: Record<CloudCapability, string | null>
}
