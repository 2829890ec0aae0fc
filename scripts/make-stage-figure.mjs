// Makes the figure that stands for every actor of a director stage. Run it after changing anything in stage-figure/.
import { writeFileSync } from 'node:fs'
import { MeshStandardMaterial, Scene, Skeleton, SkinnedMesh } from 'three'
import { GLTFExporter } from 'three/addons/exporters/GLTFExporter.js'
import { createBody } from './stage-figure/body.mjs'
import { createClips } from './stage-figure/clips.mjs'
import { createBones } from './stage-figure/skeleton.mjs'

// The exporter reads its own output with this class of the browser.
globalThis.FileReader = class {
  async readAsArrayBuffer(blob) {
    this.result = await blob.arrayBuffer()
    this.onloadend()
  }
}

const bones = createBones()
const body = Object.assign(new SkinnedMesh(createBody(), new MeshStandardMaterial({ vertexColors: true })), { name: 'body' })
body.bind(new Skeleton(Object.values(bones)))
const file = await new GLTFExporter().parseAsync(new Scene().add(bones.pelvis, body), { binary: true, animations: createClips() })
writeFileSync(new URL('../renderer/director-stage/figure/stage-figure.glb', import.meta.url), Buffer.from(file))
console.log(`${body.geometry.index.count / 3} triangles, ${Math.round(file.byteLength / 1024)} KB`)
