/** Variables of their own: what somebody sets for one start must not stay in the program that this start has built. */
export function readBuildSettings(env = process.env) {
  return {
    cloudApiUrl: env.TOVAN_BUILD_CLOUD_API_URL,
    releaseUrl: env.TOVAN_BUILD_RELEASES_BASE_URL,
    updatePublicKey: env.TOVAN_BUILD_UPDATE_PUBLIC_KEY,
  }
}
