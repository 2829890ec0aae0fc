import * as THREE from 'three'
import { clone } from 'three/addons/utils/SkeletonUtils.js'
import type { DirectorStageObject } from '#schema/production/director-stage/director-stage'
import { loadMannequinModel } from '../../renderer/director-stage/figure/mannequin-model'

/** The figures as anybody would show them: a mixer each and a render loop, on a canvas that covers the given box. */
export async function createPlainScene(actors: readonly DirectorStageObject[], box: DOMRect) {
  const model = await loadMannequinModel()
  if (model instanceof Error) throw model
  const renderer = new THREE.WebGLRenderer({ antialias: true, alpha: true })
  renderer.setSize(box.width, box.height)
  renderer.shadowMap.enabled = true
  Object.assign(renderer.domElement.style, { position: 'fixed', left: `${box.x}px`, top: `${box.y}px`, zIndex: '99999' })
  const camera = new THREE.PerspectiveCamera(45, box.width / box.height, 0.05, 500)
  camera.position.set(7, 5, 7)
  camera.lookAt(0, 1, 0)
  const sun = Object.assign(new THREE.DirectionalLight('white', 2.2), { castShadow: true })
  sun.position.set(6, 10, 5)
  sun.shadow.mapSize.set(1024, 1024)
  Object.assign(sun.shadow.camera, { left: -12, right: 12, top: 12, bottom: -12 })
  const ground = new THREE.Mesh(new THREE.PlaneGeometry(80, 80), new THREE.MeshLambertMaterial({ transparent: true, opacity: 0.4 }))
  ground.rotateX(-Math.PI / 2).receiveShadow = true
  const scene = new THREE.Scene().add(new THREE.AmbientLight('white', 1.2), sun, ground, new THREE.GridHelper(40, 40))
  scene.background = new THREE.Color('black')

  const walkers = actors.map(({ transform }) => {
    const figure = clone(model.scene)
    figure.traverse((node) => Object.assign(node, { castShadow: true, receiveShadow: true, frustumCulled: false }))
    const mixer = new THREE.AnimationMixer(figure)
    mixer.clipAction(THREE.AnimationClip.findByName(model.animations, 'walk')!).play()
    scene.add(figure)
    return { figure, mixer, start: transform.position }
  })

  /** Answers how to stop. */
  return function play(metersPerSecond: number) {
    const began = performance.now()
    document.body.append(renderer.domElement)
    renderer.setAnimationLoop(() => {
      const seconds = (performance.now() - began) / 1000
      for (const { figure, mixer, start } of walkers) {
        mixer.setTime(seconds)
        figure.position.set(start[0], 0, start[2] - seconds * metersPerSecond)
      }
      renderer.render(scene, camera)
    })
    return () => {
      renderer.setAnimationLoop(null)
      renderer.domElement.remove()
    }
  }
}
