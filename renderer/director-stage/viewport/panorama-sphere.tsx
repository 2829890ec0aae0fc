/*
 * Shows a panorama image on the inside of a large sphere and reports whether it could be loaded.
 * For each image address the effect loads a texture, puts it on the material and publishes a
 * promise with the outcome; its cleanup takes both back.
 */
import { useThree } from '@react-three/fiber'
import { type RefObject, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { BackSide, type MeshBasicMaterial, SRGBColorSpace, type Texture, TextureLoader } from 'three'
import type { DirectorStagePanorama } from '#schema/production/director-stage/director-stage'
import { findPanoramaImageUrl } from '#schema/production/director-stage/director-stage-panorama'
import { assetBytesUrl } from '../../foundation/asset-bytes'

interface PanoramaSphereProps {
  panorama: DirectorStagePanorama
  /** For captures to wait on: it settles with whether the panorama is shown. */
  loadingRef: RefObject<Promise<boolean> | undefined>
  onFailedChange: (failed: boolean) => void
}

export function PanoramaSphere({ panorama, loadingRef, onFailedChange }: PanoramaSphereProps) {
  const url = findPanoramaImageUrl(panorama)
  const invalidate = useThree((state) => state.invalidate)
  const materialRef = useRef<MeshBasicMaterial>(null)
  // Calls the latest callback without being a dependency, so a new function from the parent
  // doesn't load the image again.
  const tellFailed = useEffectEvent(onFailedChange)

  useLayoutEffect(() => {
    const material = materialRef.current!
    const loading = loadTexture(url)
    // A load may finish after the address has changed or the sphere has gone. It then resolves to
    // false and leaves the material alone.
    let isCurrent = true
    const show = (map: Texture | null) => {
      // Going between no map and a map changes the shader, hence needsUpdate.
      Object.assign(material, { map, visible: map !== null, needsUpdate: true })
      invalidate()
    }
    loadingRef.current = loading.then((texture) => {
      if (!isCurrent) return false
      show(texture)
      tellFailed(!texture)
      return texture !== null
    })
    return () => {
      isCurrent = false
      loadingRef.current = undefined
      show(null)
      tellFailed(false)
      // Waits for the load, so that a texture arriving after the cleanup is freed too.
      void loading.then((texture) => texture?.dispose())
    }
  }, [url, loadingRef, invalidate])

  // Mirrored, since a sphere's picture reads the right way round from outside.
  return (
    <mesh rotation-y={panorama.rotation} scale={[-panorama.radius, panorama.radius, panorama.radius]}>
      <sphereGeometry args={[1, 64, 32]} />
      <meshBasicMaterial ref={materialRef} side={BackSide} visible={false} />
    </mesh>
  )
}

async function loadTexture(url: string | undefined): Promise<Texture | null> {
  // A missing address and a failed load both end as null, so the promise others wait on doesn't
  // reject for either.
  const texture = url ? await new TextureLoader().loadAsync(assetBytesUrl(url)).catch(() => null) : null
  return texture && Object.assign(texture, { colorSpace: SRGBColorSpace })
}
