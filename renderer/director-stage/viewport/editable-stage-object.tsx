/*
 * Shows one stage object with its label, selection ring and gizmo, and turns gestures on it into
 * selections and transforms. A ground drag or the gizmo moves the three.js group directly, without
 * a React render per step; at the end the group's values are read back and committed once.
 * Meanwhile the orbit is told that an object is being transformed. A layout effect copies the
 * stored transform onto the group whenever a new one arrives.
 */
import { type ThreeEvent, useThree } from '@react-three/fiber'
import { useLayoutEffect, useMemo, useRef } from 'react'
import { DoubleSide, type Group, type PerspectiveCamera } from 'three'
import { DIRECTOR_STAGE_DOMAIN_COLORS } from '#interface-rules/canvas/director-stage-colors'
import type { DirectorStageObject } from '#schema/production/director-stage/director-stage'
import { rayThroughScreenPoint } from './camera-view'
import { CLICK_SLACK_PIXELS, startGroundDrag } from './ground-drag'
import { PrimitiveProxy } from './primitive-proxy'
import { EDITOR_ONLY } from './scene-tags'
import { StageActor } from './stage-actor'
import { StageObjectLabel, stageObjectLabelHeight } from './stage-object-label'
import type { StageOrbit } from './stage-orbit'
import { TransformGizmo } from './transform-gizmo'
import type { DirectorStageViewportProps, TransformMode } from './viewport-props'

const GRID_STEP_METERS = 0.1

interface EditableStageObjectProps {
  object: DirectorStageObject
  animationTime: number
  marker: string
  selected: boolean
  transformMode: TransformMode
  labelsVisible: boolean
  snapToGrid: boolean
  orbit: Pick<StageOrbit, 'isTransforming' | 'setObjectTransforming'>
  onSelect: DirectorStageViewportProps['onSelectObject']
  onTransformCommit: DirectorStageViewportProps['onTransformCommit']
}

export function EditableStageObject(props: EditableStageObjectProps) {
  const { object, animationTime, marker, selected, transformMode, labelsVisible, snapToGrid, orbit, onSelect, onTransformCommit } = props
  const { id, transform, visible, locked } = object
  const get = useThree((state) => state.get)
  const groupRef = useRef<Group>(null)
  const tag = useMemo(() => ({ stageObjectId: id }), [id])
  // Null means free movement, both for the ground drag and for the gizmo.
  const step = snapToGrid ? GRID_STEP_METERS : null

  // Not through props: a gesture moves the group itself, and what is stored afterwards may equal what was stored before.
  useLayoutEffect(() => {
    const group = groupRef.current!
    group.position.set(...transform.position)
    group.rotation.set(...transform.rotation)
    group.scale.set(...transform.scale)
    // The group is changed behind the renderer's back, and the canvas draws on demand, so the
    // frame has to be asked for.
    get().invalidate()
  }, [transform, get])

  /** A click commits nothing: it would make a keyframe, and spoil the captures that wait. */
  function endTransform(hasChanged: boolean) {
    // Comes before the early return: a gesture that changed nothing must also release the orbit.
    orbit.setObjectTransforming(false)
    if (!hasChanged || !groupRef.current) return
    const { position, rotation, scale } = groupRef.current
    // The angles are listed one by one because an Euler's own toArray adds the rotation order as a
    // fourth entry.
    onTransformCommit?.(id, { position: position.toArray(), rotation: [rotation.x, rotation.y, rotation.z], scale: scale.toArray() })
  }

  function press(event: ThreeEvent<PointerEvent>) {
    // Keeps the press from going on to objects behind this one, which would otherwise be selected
    // or dragged as well.
    event.stopPropagation()
    // The gizmo hears of a press first.
    if (locked || transformMode !== 'translate' || event.button !== 0 || orbit.isTransforming()) return
    // Selects at the press, so that a drag already shows which object it moves.
    onSelect?.(id)
    const { camera, gl, invalidate } = get()
    const rayAt = ({ clientX, clientY }: PointerEvent) =>
      rayThroughScreenPoint(camera as PerspectiveCamera, gl.domElement, clientX, clientY)
    const drag = { press: event.nativeEvent, object: groupRef.current!, step, rayAt, onMove: invalidate, onEnd: endTransform }
    // When the press doesn't meet the stage's plane, no drag begins and no end will follow.
    // Setting the flag regardless would leave the orbit blocked.
    if (startGroundDrag(drag)) orbit.setObjectTransforming(true)
  }

  // A locked object, or one in another mode than translate, is selected here, since its press
  // returns early.
  function click(event: ThreeEvent<MouseEvent>) {
    event.stopPropagation()
    // The delta is the distance in pixels between press and release: 3 still counts as a click, 4
    // doesn't. A longer pull that happens to end on the object is ignored.
    if (event.delta <= CLICK_SLACK_PIXELS && !orbit.isTransforming()) onSelect?.(id)
  }

  return (
    <group
      ref={groupRef}
      userData={tag}
      visible={visible}
      onPointerDown={visible ? press : undefined}
      onClick={visible ? click : undefined}
    >
      {object.kind === 'actor' ? (
        <StageActor object={object} animationTime={animationTime} />
      ) : (
        <PrimitiveProxy preset={object.primitivePreset ?? 'cube'} palette={object.palette} />
      )}
      {labelsVisible && visible && (
        <StageObjectLabel text={`${marker} · ${object.name}`} actorPreset={object.actorPreset} height={stageObjectLabelHeight(object)} />
      )}
      {selected && (
        <mesh position-y={0.015} rotation-x={-Math.PI / 2} userData={EDITOR_ONLY}>
          <ringGeometry args={[0.58, 0.64, 64]} />
          <meshBasicMaterial
            color={DIRECTOR_STAGE_DOMAIN_COLORS.selection}
            side={DoubleSide}
            transparent
            opacity={0.9}
            depthWrite={false}
          />
        </mesh>
      )}
      {selected && !locked && (
        <TransformGizmo
          target={groupRef}
          mode={transformMode}
          moveStep={step}
          onStart={() => orbit.setObjectTransforming(true)}
          onEnd={endTransform}
        />
      )}
    </group>
  )
}
