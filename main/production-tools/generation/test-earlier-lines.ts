import { toRecord } from '#schema/record-reading'
import type { LocalStore } from '../../store'

/** For tests: earlier versions kept an agent's line beside the prompt, in its shot, its clip and what that was ordered with. */
export function keepLineBeside(store: LocalStore, projectId: string, line: string): void {
  store.db.prepare('UPDATE shots SET prompt = replace(prompt, ?, ?)').run(`\n${line}`, '')
  const stored = store.canvas.getCanvasDocument(projectId)
  const document = toRecord(JSON.parse(JSON.stringify(stored).replaceAll(JSON.stringify(`\n${line}`).slice(1, -1), '')))
  store.write(() => store.canvas.storeArriving(projectId, stored, document))
  const snapshots = `UPDATE canvas_media_versions SET generation_snapshot_json = replace(generation_snapshot_json, ?, '')`
  store.db.prepare(snapshots).run(JSON.stringify(`\n${line}`).slice(1, -1))
}
