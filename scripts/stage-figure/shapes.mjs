import { BufferAttribute, BufferGeometry, SphereGeometry } from 'three'
import { between, ease } from './curves.mjs'
import { BONE_NAMES } from './skeleton.mjs'

/** A closed, rounded tube along y. Each section is [y, half its width, half its depth, z of its middle], from the bottom up. */
export function loft(sections, { sides = 14, steps = 2 } = {}) {
  const at = (index) => sections[Math.min(sections.length - 1, Math.max(0, index))]
  const rings = Array.from({ length: (sections.length - 1) * steps + 1 }, (_, ring) => {
    const index = Math.floor(ring / steps)
    return [0, 1, 2, 3].map((part) => between(...[-1, 0, 1, 2].map((step) => at(index + step)[part] ?? 0), (ring % steps) / steps))
  })
  const cap = ([y, , , z]) => [y, 0, 0, z]
  const closed = [cap(rings[0]), ...rings, cap(rings.at(-1))]
  const [positions, faces] = [[], []]
  for (const [ring, [y, width, depth, z]] of closed.entries()) {
    for (let side = 0; side < sides; side++) {
      const angle = (side / sides) * Math.PI * 2
      positions.push(Math.sin(angle) * width, y, z + Math.cos(angle) * depth)
      const [here, next] = [ring * sides + side, ring * sides + ((side + 1) % sides)]
      if (ring < closed.length - 2) faces.push(next, next + sides, here + sides)
      if (ring > 0 && ring < closed.length - 1) faces.push(here, next, here + sides)
    }
  }
  const geometry = new BufferGeometry().setAttribute('position', new BufferAttribute(new Float32Array(positions), 3)).setIndex(faces)
  geometry.computeVertexNormals()
  // The outermost ring of the lower cap belongs to no face, and a normal must have a length.
  for (let side = 0; side < sides; side++) {
    geometry.attributes.normal.setXYZ(side, 0, -1, 0).setXYZ(positions.length / 3 - 1 - side, 0, 1, 0)
  }
  return geometry
}

export const ellipsoid = (x, y, z, detail = 8) => new SphereGeometry(1, detail, detail * 0.75).deleteAttribute('uv').scale(x, y, z)

/**
 * Hangs a shape on a chain of bones, given from the bottom up: the first bone's name, then [name, height of the joint, half the
 * stretch over which it takes over] for each further one. The shade, a number or one for each height, darkens the actor's colour.
 */
export function skin(geometry, [first, ...joints], shade = 1) {
  const { position } = geometry.attributes
  const shadeAt = typeof shade === 'function' ? shade : () => shade
  const [indices, weights] = [new Uint8Array(position.count * 4), new Float32Array(position.count * 4)]
  const names = [first, ...joints.map(([name]) => name)]
  for (let vertex = 0; vertex < position.count; vertex++) {
    const reached = [1, ...joints.map(([, y, reach]) => ease(position.getY(vertex), y - reach, y + reach)), 0]
    const shares = names.map((name, index) => [BONE_NAMES.indexOf(name), reached[index] - reached[index + 1]])
    for (const [slot, [bone, weight]] of shares.filter(([, share]) => share > 0).entries()) {
      indices[vertex * 4 + slot] = bone
      weights[vertex * 4 + slot] = weight
    }
  }
  return geometry
    .setAttribute('skinIndex', new BufferAttribute(indices, 4))
    .setAttribute('skinWeight', new BufferAttribute(weights, 4))
    .setAttribute(
      'color',
      new BufferAttribute(
        new Float32Array(position.count * 3).map((_, index) => shadeAt(position.getY(Math.floor(index / 3)))),
        3,
      ),
    )
}
