import { isRecord } from '#schema/record-reading'
import { ApiClient } from './api-client'

export type BannerPlacement = 'home' | 'projects'

export interface ClientBanner {
  id: string
  /** Another one for every change of the banner. */
  revision: number | string
  /** A signed address that stops working at `cover_url_expires_at`. */
  cover_url: string
  cover_url_expires_at: string
  /** Without it the banner is a picture and no link. */
  target_url: string | null
}

export interface ActiveClientBanners {
  banners: ClientBanner[]
  next_refresh_at: string | null
  server_time: string
}

interface ServiceHealth {
  service?: string
  version?: string
  environment?: string
}

/** The main process passes these requests on: it knows the address of the cloud service, the page only this path. */
export const apiRuntimeConfig = { target: 'cloud', baseURL: `${location.origin}/cloud` } as const

/** Without an account: nothing here is anybody's own. */
const cloudApi = new ApiClient({ baseURL: apiRuntimeConfig.baseURL })

export const backendApi = {
  health: () => cloudApi.get<ServiceHealth>('/health'),
  redisHealth: () => cloudApi.get<{ status: string }>('/health/redis').then(requireShape((answer) => typeof answer.status === 'string')),
  activeClientBanners: (placement: BannerPlacement) =>
    cloudApi
      .get<ActiveClientBanners>('/v1/client-banners/active', { params: { placement } })
      .then(requireShape((answer) => Array.isArray(answer.banners))),
}

/** A server that knows nothing of the cloud, such as that of a plain browser, may answer any path with a page. */
function requireShape(isRight: (answer: Record<string, unknown>) => boolean) {
  return <Answer>(answer: Answer): Answer => {
    if (isRecord(answer) && isRight(answer)) return answer
    throw new Error('This is no answer of the cloud service.')
  }
}
