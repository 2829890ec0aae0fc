/*
 * Turns what the user does to actors, props and cameras into edits of the stored stage. Each
 * action reads the current data, lets a pure function from the stage edits make the next version,
 * and commits it. Selection follows the commit and is not part of the data. New things get a free
 * default name, new objects also a free place, before they are committed.
 */
import type { DirectorStageCamera, DirectorStageObject, DirectorStageSettings } from '#schema/production/director-stage/director-stage'
import {
  createDirectorStageCamera,
  createDirectorStageId,
  createDirectorStageObject,
  duplicateDirectorStageObject,
} from '#schema/production/director-stage/director-stage-editing'
import type { DirectorStageActorPreset, DirectorStagePrimitivePreset } from '#schema/production/director-stage/director-stage-presets'
import { vectorDistance } from '#schema/production/director-stage/director-stage-motion'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import type { StageTarget } from '../timeline/keyframes'
import * as edits from './stage-edits'
import type { SessionCore } from './workspace-state'

/**
 * Two objects whose positions are nearer than this count as being in the same place.
 */
const CLOSEST_METERS = 0.25

export interface WorldCharacter {
  id: string
  name: string
  revision: number
  gender?: 'male' | 'female' | null
}

/** Adding, changing and removing actors, props and cameras. */
export function createCastActions({ host: { read, readFormat, t }, get, set, commit, select }: SessionCore) {
  const listObjects = (kind: DirectorStageObject['kind']) => read().objects.filter((object) => object.kind === kind)
  const nameCopy = ({ name }: { name: string }) => interpolateMessage(t('directorStage.defaultNames.copy'), { name })

  /** Of several that are left after a deletion, one may have the next number already. */
  function numbered(kind: 'actor' | 'object' | 'camera', present: readonly { name: string }[], index = present.length + 1): string {
    // Counts on from the number present and does not fill gaps: with 1 and 3 left of three, it
    // tries 3, finds it taken and answers 4.
    const name = interpolateMessage(t(`directorStage.defaultNames.${kind}`), { index })
    return present.some((other) => other.name === name) ? numbered(kind, present, index + 1) : name
  }

  /** On the first free place, or it would appear inside another. */
  function placeObject(create: (place: number) => DirectorStageObject, place = read().objects.length): DirectorStageObject {
    // Builds the object anew for each place tried, and keeps the first that is far enough from all
    // stored positions. It relies on create answering different positions for successive places,
    // or the search would not end.
    const object = create(place)
    const { position } = object.transform
    const isTaken = read().objects.some(({ transform }) => vectorDistance(transform.position, position) < CLOSEST_METERS)
    return isTaken ? placeObject(create, place + 1) : object
  }

  // The data can be passed in with other changes already made, so that a copy and its keyframes
  // arrive in one commit. Nothing is selected when the commit is refused.
  function addObject(object: DirectorStageObject, data = read()) {
    if (commit(edits.appendObject(data, object))) select({ kind: 'object', id: object.id })
  }

  function addCamera(camera: DirectorStageCamera, data = read()) {
    if (commit(edits.appendCamera(data, camera))) select({ kind: 'camera', id: camera.id })
  }

  /** Without an id, the view belongs to no camera any more. */
  function activateCamera(id: string | undefined) {
    // Choosing the camera that is already active commits nothing, and only selects it.
    if (id !== read().activeCameraId) commit(edits.activateCamera(read(), id))
    if (id) select({ kind: 'camera', id })
    else if (get().selected?.kind === 'camera') select(undefined)
  }

  return {
    activateCamera,
    // Selecting a camera also makes the view look through it, while selecting an object leaves the
    // active camera alone.
    selectTarget: (target: StageTarget) => (target.kind === 'camera' ? activateCamera(target.id) : select(target)),
    selectObject: (id: string | undefined) => {
      if (id) select({ kind: 'object', id })
      else if (get().selected?.kind === 'object') select(undefined)
    },
    addActor: (preset: DirectorStageActorPreset, character?: WorldCharacter) => {
      const actors = listObjects('actor')
      const name = character?.name ?? numbered('actor', actors)
      // The count is taken before the new actor is added, so the first gets palette 0 and the
      // fourth palette 3.
      const actor = placeObject((place) => createDirectorStageObject('actor', preset, place, name, edits.actorPaletteAt(actors.length)))
      addObject(
        character ? { ...actor, worldBinding: { kind: 'character', entityId: character.id, entityRevision: character.revision } } : actor,
      )
    },
    addPrimitive: (preset: DirectorStagePrimitivePreset) => {
      const name = numbered('object', listObjects('primitive'))
      addObject(placeObject((place) => createDirectorStageObject('primitive', preset, place, name)))
    },
    createCameraFromView: () => {
      // There is no view without a viewport, and then no camera is made.
      const view = get().viewport?.getCurrentView()
      if (view) addCamera(createDirectorStageCamera(view, numbered('camera', read().cameras), readFormat()))
    },
    // The playhead's time goes along, because it decides whether the change lands in the object or
    // in a keyframe.
    updateObject: (id: string, patch: Partial<DirectorStageObject>) => commit(edits.updateObject(read(), id, patch, get().timelineTime)),
    updateCamera: (id: string, patch: Partial<DirectorStageCamera>) => commit(edits.updateCamera(read(), id, patch, get().timelineTime)),
    updateStage: (patch: Partial<DirectorStageSettings>) => commit(edits.updateStage(read(), patch)),
    autoColorActors: () => commit(edits.autoColorActors(read())),
    duplicateObject: (id: string) => {
      const source = read().objects.find((object) => object.id === id)
      const copy = source && duplicateDirectorStageObject(source, nameCopy(source))
      if (copy) addObject(copy, edits.copyKeyframes(read(), { kind: 'object', id }, copy.id))
    },
    duplicateCamera: (id: string) => {
      const source = read().cameras.find((camera) => camera.id === id)
      if (!source) return
      // Spread after the source, so that the copy has its own identity and content version. The id
      // is made beforehand because the copied keyframes must point to it.
      const ids = { id: createDirectorStageId('stage_camera'), contentVersion: createDirectorStageId('stage_content') }
      addCamera({ ...source, ...ids, name: nameCopy(source) }, edits.copyKeyframes(read(), { kind: 'camera', id }, ids.id))
    },
    deleteSelected: () => {
      const { selected, pendingCaptures } = get()
      if (!selected || !commit(edits.deleteTarget(read(), selected))) return
      select(undefined)
      // Pending captures live in the workspace state and not in the stage data, so the commit
      // above does not remove those of a deleted camera.
      set({ pendingCaptures: pendingCaptures.filter(({ cameraId }) => cameraId !== selected.id) })
    },
  }
}
