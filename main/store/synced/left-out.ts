import { isRecord, toList, toRecord } from '#schema/record-reading'
import type { EntityRevision, FileAbsence } from '#schema/records/sync-operation'
import type { StoreCore } from '../store-core'
import type { AwaitedWorld } from './awaited-world'

/** What of a personal workspace could not come or go yet, and is tried again by itself. */
export interface LeftOut {
  /** States of projects and worlds that a pull could not apply. */
  pulls: EntityRevision[]
  /** Of projects that have arrived without their world, by the project's id. */
  awaitedWorlds: Record<string, AwaitedWorld>
  /** The files that a snapshot went without, by the entity's key. */
  unsentFiles: Record<string, string[]>
  /** The files that a snapshot has been taken in without, by the entity's key. They are on their way. */
  awaitedFiles: Record<string, string[]>
  /** What another device has said of the files that it hasn't sent, by the entity's key and the file's hash. */
  absentFiles: Record<string, Record<string, FileAbsence>>
  /** What was deleted here before its last edits had gone, by the entity's key: should it come back, the other devices lack them. */
  unsentBeforeDeletion: Record<string, true>
}

type Core = Pick<StoreCore, 'repositories'>

const settingKey = (workspaceId: string) => `sync.left_out.v1:${workspaceId}`

export function readLeftOut({ repositories: { settings } }: Core, workspaceId: string): LeftOut {
  const stored = toRecord(settings.getJson(settingKey(workspaceId)))
  return {
    pulls: toList(stored.pulls).filter(isRecord) as unknown as EntityRevision[],
    awaitedWorlds: toRecord(stored.awaitedWorlds) as unknown as Record<string, AwaitedWorld>,
    unsentFiles: toRecord(stored.unsentFiles) as Record<string, string[]>,
    awaitedFiles: toRecord(stored.awaitedFiles) as Record<string, string[]>,
    absentFiles: toRecord(stored.absentFiles) as LeftOut['absentFiles'],
    unsentBeforeDeletion: toRecord(stored.unsentBeforeDeletion) as LeftOut['unsentBeforeDeletion'],
  }
}

/** An entry of undefined is removed. */
export function changeLeftOut(
  core: Core,
  workspaceId: string,
  changes: {
    pulls?: EntityRevision[]
    awaitedWorlds?: Record<string, AwaitedWorld | undefined>
    unsentFiles?: Record<string, string[] | undefined>
    awaitedFiles?: Record<string, string[] | undefined>
    absentFiles?: Record<string, Record<string, FileAbsence> | undefined>
    unsentBeforeDeletion?: Record<string, true | undefined>
  },
): void {
  const before = readLeftOut(core, workspaceId)
  const after = {
    pulls: changes.pulls ?? before.pulls,
    awaitedWorlds: { ...before.awaitedWorlds, ...changes.awaitedWorlds },
    unsentFiles: { ...before.unsentFiles, ...changes.unsentFiles },
    awaitedFiles: { ...before.awaitedFiles, ...changes.awaitedFiles },
    absentFiles: { ...before.absentFiles, ...changes.absentFiles },
    unsentBeforeDeletion: { ...before.unsentBeforeDeletion, ...changes.unsentBeforeDeletion },
  }
  // Nearly always nothing is left out, and nothing to write.
  if (JSON.stringify(after) !== JSON.stringify(before)) core.repositories.settings.setJson(settingKey(workspaceId), after)
}
