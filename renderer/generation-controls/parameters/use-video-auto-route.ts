import type { VideoAutoRouteInput } from '#schema/generation/auto-routing/index'
import type { CloudVideoModel } from '#schema/generation/cloud-account'
import { resolveCloudVideoModel, resolveCloudVideoResolution } from '#schema/generation/cloud-video-options'
import type { VideoProvider } from '#schema/generation/media-requests'
import type { VideoGenerationParameters } from '#schema/generation/video-parameters'
import { useMediaModels } from '../own-key-queries'
import { routeInCloud, routeWithOwnKey } from './video-patches'

interface VideoRouting {
  parameters: VideoGenerationParameters
  localProvider: VideoProvider
  cloudModels: readonly CloudVideoModel[] | undefined
  autoRoutingInput: VideoAutoRouteInput | undefined
}

/** The model that would be chosen automatically, if there is one, and the models that it is chosen from. */
export function useVideoAutoRoute({ parameters, localProvider, cloudModels = [], autoRoutingInput }: VideoRouting) {
  const isCloud = parameters.generationMode === 'cloud'
  const media = useMediaModels('video', !isCloud, localProvider)
  const catalogue = media.dynamic ? media.models : undefined
  const cloudModel = resolveCloudVideoModel(cloudModels, parameters.cloudModelId, parameters.cloudDurationSeconds)

  function findRoute() {
    const shownResolution = resolveCloudVideoResolution(cloudModel, parameters.cloudResolution) ?? undefined
    if (isCloud) return routeInCloud(cloudModels, parameters, shownResolution, autoRoutingInput)
    // Until the provider's models are known, a route could name one that it doesn't have.
    return media.loading ? undefined : routeWithOwnKey(localProvider, catalogue, parameters, autoRoutingInput)
  }
  return { route: findRoute(), media, catalogue, cloudModel }
}
