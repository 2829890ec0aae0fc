/*
 * Draws a primitive from a table of ready-made pieces that is built once, when the module loads.
 * The preset picks the pieces, each a geometry with its mesh props, and the palette gives them all
 * one colour. Positions are relative to the object's own origin, with the floor at y = 0.
 */
import type { ThreeElements } from '@react-three/fiber'
import { memo, type ReactNode } from 'react'
import { directorStagePaletteColor } from '#interface-rules/canvas/director-stage-colors'
import type { DirectorStagePalette, DirectorStagePrimitivePreset } from '#schema/production/director-stage/director-stage-presets'
import { EDITOR_ONLY } from './scene-tags'

/**
 * The geometry sits beside the mesh props, so that everything else can be spread onto the mesh as
 * it is.
 */
type Piece = ThreeElements['mesh'] & { geometryNode: ReactNode }
type Triple = [number, number, number]

const SOLID = { castShadow: true, receiveShadow: true }

const box = (size: Triple, position: Triple, receiveShadow = true): Piece => ({
  geometryNode: <boxGeometry args={size} />,
  position,
  castShadow: true,
  receiveShadow,
})

/**
 * Four legs, mirrored in x and z. Half the height as centre puts their feet on the floor: the
 * table's 0.76 legs are centred at 0.38 and end at 0.76, inside the top, which spans 0.72 to 0.84.
 */
const legs = (size: Triple, x: number, z: number) =>
  [-x, x].flatMap((atX) => [-z, z].map((atZ) => box(size, [atX, size[1] / 2, atZ], false)))

const PIECES: Record<DirectorStagePrimitivePreset, Piece[]> = {
  cube: [box([1, 1, 1], [0, 0.5, 0])],
  sphere: [{ geometryNode: <sphereGeometry args={[0.5, 32, 20]} />, position: [0, 0.5, 0], ...SOLID }],
  cylinder: [{ geometryNode: <cylinderGeometry args={[0.5, 0.5, 1, 24]} />, position: [0, 0.5, 0], ...SOLID }],
  cone: [{ geometryNode: <coneGeometry args={[0.55, 1, 24]} />, position: [0, 0.5, 0], ...SOLID }],
  torus: [{ geometryNode: <torusGeometry args={[0.45, 0.14, 16, 36]} />, position: [0, 0.65, 0], rotation: [Math.PI / 2, 0, 0], ...SOLID }],
  plane: [{ geometryNode: <planeGeometry args={[2, 2]} />, rotation: [-Math.PI / 2, 0, 0], receiveShadow: true }],
  empty: [{ geometryNode: <octahedronGeometry args={[0.12]} />, position: [0, 0.08, 0], userData: EDITOR_ONLY }],
  wall: [box([3, 2.5, 0.12], [0, 1.25, 0])],
  platform: [box([3, 0.3, 2], [0, 0.15, 0])],
  table: [box([1.6, 0.12, 0.9], [0, 0.78, 0], false), ...legs([0.1, 0.76, 0.1], 0.65, 0.3)],
  chair: [
    box([0.65, 0.1, 0.65], [0, 0.48, 0], false),
    box([0.65, 0.82, 0.1], [0, 0.92, 0.27], false),
    ...legs([0.08, 0.48, 0.08], 0.25, 0.25),
  ],
}

interface PrimitiveProxyProps {
  preset: DirectorStagePrimitivePreset
  palette: DirectorStagePalette
}

export const PrimitiveProxy = memo(function PrimitiveProxy({ preset, palette }: PrimitiveProxyProps) {
  // The preset is part of the key, so another preset mounts new meshes instead of changing the old
  // ones.
  return PIECES[preset].map(({ geometryNode, ...mesh }, index) => (
    <mesh key={`${preset}:${index}`} {...mesh}>
      {geometryNode}
      <meshStandardMaterial color={directorStagePaletteColor(palette)} roughness={0.86} />
    </mesh>
  ))
})
