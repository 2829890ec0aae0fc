const MAX_PROVIDER_ASSET_VIDEO_DURATION_SECONDS = 30

/** Why a provider's asset library won't take a video of this length. */
export function providerAssetVideoDurationIssue(seconds: number | null | undefined): 'unavailable' | 'too_long' | undefined {
  if (typeof seconds !== 'number' || !Number.isFinite(seconds) || seconds <= 0) return 'unavailable'
  return seconds > MAX_PROVIDER_ASSET_VIDEO_DURATION_SECONDS ? 'too_long' : undefined
}
