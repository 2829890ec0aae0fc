import type { AnimationClip, Object3D } from 'three'
import { GLTFLoader } from 'three/addons/loaders/GLTFLoader.js'
import MANNEQUIN_MODEL_URL from './stage-figure.glb?url'

export interface MannequinModel {
  scene: Object3D
  animations: AnimationClip[]
}

let loading: Promise<MannequinModel | Error> | undefined

/** Loaded once for the page. A failure is an answer, since it concerns only the actors and not the view that waits for it. */
export function loadMannequinModel(): Promise<MannequinModel | Error> {
  loading ??= new GLTFLoader()
    .loadAsync(MANNEQUIN_MODEL_URL)
    .catch((cause) => new Error('The stage figure could not be loaded.', { cause }))
  return loading
}

export function clearDirectorStageActorModelCache(): void {
  loading = undefined
}
