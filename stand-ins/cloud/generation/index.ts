/*
 * Gathers the route lists of generation into one flat list, built over the same desk so that they
 * share its tasks, assets and prices.
 */
import type { Route } from '../../loopback-service'
import { storageRoutes, taskAssetRoutes, userAssetRoutes } from './asset-routes'
import type { GenerationDesk } from './generation-desk'
import { mediaRoutes } from './media-routes'
import { taskRoutes } from './task-routes'
import { textRoutes } from './text-routes'

export { openGenerationDesk } from './generation-desk'

export function generationRoutes(desk: GenerationDesk): Route[] {
  return [taskRoutes, mediaRoutes, textRoutes, taskAssetRoutes, userAssetRoutes, storageRoutes].flatMap((routes) => routes(desk))
}
