/*
 * Finds the stored poster image of a video and, while there is none, tells the shared store that
 * one is wanted. The first hook reads the store through a subscription and files the want in an
 * effect; the second turns the asset it gets into a URL.
 */
import { createContext, useContext, useEffect, useSyncExternalStore } from 'react'
import { createTovanAssetUrl } from '#schema/blob-hash'
import type { StoredAsset } from '#schema/records/stored-asset'
import type { PosterFrame } from './capture-poster'
import { useAbsence } from './absent-media'
import { storedPosters } from './stored-posters'

/** Whether new posters can be stored, which takes a writable workspace folder. */
export const CanStorePosters = createContext(true)

/** The image that the store keeps as the poster of a video, once there is one. */
export function useStoredVideoPosterAsset(
  videoBlobHash: string | null | undefined,
  active = true,
  frame: PosterFrame = 'poster',
): StoredAsset | undefined {
  const canStore = useContext(CanStorePosters)
  const absence = useAbsence(videoBlobHash && createTovanAssetUrl(videoBlobHash))
  // Undefined turns off both the lookup and the want below. Without a writable folder, even a
  // poster that is already stored is not returned.
  const wanted = active && canStore && !absence && videoBlobHash ? videoBlobHash : undefined
  const asset = useSyncExternalStore(storedPosters.subscribe, () => (wanted === undefined ? undefined : storedPosters.find(wanted, frame)))
  const isMissing = asset === undefined
  // What want returns serves as the effect's cleanup, so it runs once a poster arrives, the video
  // or frame changes, or the component unmounts.
  useEffect(() => (wanted !== undefined && isMissing ? storedPosters.want(wanted, frame) : undefined), [wanted, isMissing, frame])
  return asset
}

export function useStoredVideoPosterSource(
  videoBlobHash: string | null | undefined,
  active = true,
  frame: PosterFrame = 'poster',
): string | undefined {
  const asset = useStoredVideoPosterAsset(videoBlobHash, active, frame)
  return asset && createTovanAssetUrl(asset.blobHash)
}
