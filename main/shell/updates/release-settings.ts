import { buildSettings } from '../../platform/build-settings'

/** Where the maker publishes releases, and the key that signs them. */
export interface ReleaseSettings {
  /** Null when updates aren't set up. */
  trust: { releaseUrl: string; publicKey: string } | null
  /** A second server with the same packages. */
  mirrorUrl: string | null
  /** Tells which of the two is nearer. */
  regionUrl: string | null
}

/** What is built in wins: no variable makes a release trust somebody else's key. */
export function readReleaseSettings(env: NodeJS.ProcessEnv = process.env, builtIn = buildSettings): ReleaseSettings {
  const releaseUrl = readAddress(builtIn.releaseUrl?.trim() || env.RELEASES_PUBLIC_BASE_URL)
  const publicKey = builtIn.updatePublicKey?.trim() || env.DESKTOP_UPDATE_PUBLIC_KEY?.trim()
  return {
    trust: releaseUrl && publicKey ? { releaseUrl, publicKey } : null,
    mirrorUrl: readAddress(env.RELEASES_MIRROR_BASE_URL),
    regionUrl: readAddress(env.DOWNLOAD_REGION_BASE_URL),
  }
}

/** Without a slash at its end. */
function readAddress(setting = ''): string | null {
  const text = setting.trim()
  if (!text) return null
  if (!URL.canParse(text)) console.warn('[TovanStudio][desktop-update] Update base URL is invalid.', text)
  else if (new URL(text).protocol !== 'https:') console.warn('[TovanStudio][desktop-update] Update base URL must use HTTPS.', text)
  else return new URL(text).href.replace(/\/+$/, '')
  return null
}
