/*
 * Paints name labels onto a 2D canvas that is expected to hold the stage's picture already. The
 * bounding box of a visible object gives a point above it, the camera projects that point into
 * canvas pixels, and a rounded label is drawn there, shifted where it would cross the margins.
 */
import { Box3, type Camera, type Object3D, Vector3 } from 'three'
import { DIRECTOR_STAGE_DOMAIN_COLORS as COLORS } from '#interface-rules/canvas/director-stage-colors'
import type { DirectorStageObject } from '#schema/production/director-stage/director-stage'
import { directorStageObjectAnnotation } from '#schema/production/director-stage/director-stage-markers'
import { findStageObject } from './scene-tags'

const ABOVE_OBJECT_METERS = 0.22
const LABEL = { height: 48, padding: 18, radius: 12, margin: 12, lift: 10 }

/** Writes each object's marker and name above it, so that a prompt can say who is who. */
export function drawStageObjectAnnotations(
  context: CanvasRenderingContext2D,
  stage: Object3D,
  camera: Camera,
  objects: readonly DirectorStageObject[],
): void {
  const { width, height } = context.canvas
  for (const object of objects) {
    const node = object.visible && findStageObject(stage, object.id)
    // The second argument measures vertex by vertex, so that a turned object doesn't get a box
    // that is too tall and a label that floats too high.
    const bounds = node && new Box3().setFromObject(node, true)
    if (!bounds || bounds.isEmpty()) continue
    const anchor = bounds.getCenter(new Vector3()).setY(bounds.max.y + ABOVE_OBJECT_METERS)
    const { x, y, z } = anchor.project(camera)
    // After projection the view runs from -1 to 1 on all three axes. A point beyond that on one of
    // them gets no label.
    if (![x, y, z].every((place) => Math.abs(place) <= 1)) continue
    const text = directorStageObjectAnnotation(objects, object)
    // Projected y points up and canvas y points down: on a 160 by 90 canvas, x 0 and y 0.5 become
    // 80 and 22.5.
    drawAnnotationLabel(context, text, ((x + 1) / 2) * width, ((1 - y) / 2) * height, object.kind === 'actor')
  }
}

function drawAnnotationLabel(context: CanvasRenderingContext2D, text: string, centerX: number, anchorY: number, isActor: boolean) {
  context.save()
  context.font = '600 26px -apple-system, BlinkMacSystemFont, sans-serif'
  context.textAlign = 'center'
  context.textBaseline = 'middle'
  const width = context.measureText(text).width + 2 * LABEL.padding
  const left = Math.min(Math.max(centerX - width / 2, LABEL.margin), context.canvas.width - width - LABEL.margin)
  const top = Math.max(anchorY - LABEL.height - LABEL.lift, LABEL.margin)
  context.beginPath()
  context.roundRect(left, top, width, LABEL.height, LABEL.radius)
  context.globalAlpha = 0.88
  context.fillStyle = COLORS.annotationBackground
  context.fill()
  context.globalAlpha = 1
  context.lineWidth = 2
  context.strokeStyle = isActor ? COLORS.annotationActorBorder : COLORS.annotationObjectBorder
  context.stroke()
  context.fillStyle = COLORS.annotationText
  context.fillText(text, left + width / 2, top + LABEL.height / 2)
  context.restore()
}
