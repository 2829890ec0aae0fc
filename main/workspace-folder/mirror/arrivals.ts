import { join } from 'node:path'
import type { FolderContext, WrittenDocument } from '../service/folder-context'
import type { ListedFile } from './indexed-files'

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

const questionOf = (relativePath: string, file?: ListedFile) => `${relativePath}\n${file?.sizeBytes ?? 'missing'}`

/**
 * The paths of files that were missing or changed only a short while ago. Another computer's canvas or World may tell soon that they were
 * renamed, written anew, or are those of its own new nodes.
 */
export function listRecent(
  { openQuestions }: FolderContext,
  directory: string,
  { missing, changed = [] }: { missing: readonly Pick<ListedFile, 'relativePath'>[]; changed?: readonly ListedFile[] },
): Set<string> {
  const before = openQuestions.get(directory)
  const asked = [
    ...missing.map(({ relativePath }) => [relativePath, questionOf(relativePath)] as const),
    ...changed.map((file) => [file.relativePath, questionOf(file.relativePath, file)] as const),
  ]
  const now = new Map(asked.map(([, question]) => [question, before?.get(question) ?? Date.now()]))
  openQuestions.set(directory, now)
  return new Set(asked.flatMap(([path, question]) => (isJustWritten(now.get(question) ?? 0) ? path : [])))
}
