import { join } from 'node:path'
import type { FolderContext, WrittenDocument } from '../service/folder-context'

/** Some cloud drives and network folders write a file where it lies, with pauses. */
export const ARRIVAL_MS = 60_000

/** A document that is only half there. Its folder is left alone until the rest has come. */
export class ArrivingDocumentError extends Error {}

export function isJustWritten(modifiedAtMs: number): boolean {
  return Math.abs(Date.now() - modifiedAtMs) < ARRIVAL_MS
}

/** For a document that can't be read: one that stays so is damaged, and one that was just written may still be on its way. */
export function assertArrived({ modifiedAtMs }: Pick<WrittenDocument, 'modifiedAtMs'>): void {
  if (isJustWritten(modifiedAtMs)) throw new ArrivingDocumentError('A document of the Workspace is still arriving.')
}

/** For what tells of another document that isn't there yet. Fails until it is, but not for ever. */
export function awaitRest({ arrivals }: FolderContext, directory: string): void {
  const since = arrivals.get(directory) ?? Date.now()
  arrivals.set(directory, since)
  assertArrived({ modifiedAtMs: since })
}

/** Whether another computer's work is likely to go on arriving in the project's folder. */
export function isQuiet({ quietUntil }: FolderContext, projectId: string): boolean {
  return Date.now() < (quietUntil.get(projectId) ?? 0)
}

/** What another computer's manifest lists may still be on its way. */
export function hasBeenHere(
  { seenFiles, baseline }: FolderContext,
  directory: string,
  { relativePath }: { relativePath: string },
): boolean {
  return seenFiles.has(join(directory, relativePath)) || baseline.get(directory)?.entries.has(relativePath) === true
}
