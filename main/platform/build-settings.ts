import { toText } from '#schema/record-reading'

/** What the maker of a release has built into it (`scripts/build-settings.mjs`). */
export interface BuildSettings {
  cloudApiUrl?: string
  releaseUrl?: string
  updatePublicKey?: string
}

declare const BUILT_IN_SETTINGS: BuildSettings | undefined

export const buildSettings: BuildSettings = typeof BUILT_IN_SETTINGS === 'undefined' ? {} : BUILT_IN_SETTINGS

/** The address of the cloud service as it was given: by the environment, else by the build. Blank when there is none. */
export function cloudAddressSetting(env: NodeJS.ProcessEnv, { cloudApiUrl: defaultCloudApiUrl } = buildSettings): string {
  return toText(env.TOVAN_CLOUD_API_URL) || toText(env.VITE_CLOUD_API_URL) || toText(defaultCloudApiUrl)
}
