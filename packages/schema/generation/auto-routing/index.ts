export { type CloudVideoAutoRoute, resolveCloudVideoAutoRoute } from './cloud-router'
export { createFixedLocalVideoModels, type LocalVideoAutoRoute, resolveLocalVideoAutoRoute } from './local-router'
export type { VideoAutoRouteReason } from './model-profiles'
export type { VideoAutoRouteInput } from './route-input'
