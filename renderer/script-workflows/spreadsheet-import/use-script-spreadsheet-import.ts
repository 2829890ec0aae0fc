import { useEffect, useState } from 'react'
import { useLatest } from '#canvas/use-latest'
import { SpreadsheetImportController, type SpreadsheetImportSurroundings } from './spreadsheet-import-controller'

/** The background imports of an open canvas. */
export function useScriptSpreadsheetImport(surroundings: SpreadsheetImportSurroundings) {
  const latest = useLatest(surroundings)
  const [{ controller, actions }] = useState(() => {
    const controller = new SpreadsheetImportController(() => latest.current)
    const actions = {
      /** Fails when the job can't be started. */
      startSpreadsheetImport: controller.start.bind(controller),
      retrySpreadsheetImport: controller.retry.bind(controller),
    }
    return { controller, actions }
  })
  const { windows, projectId, canPresent } = surroundings
  useEffect(() => controller.watch(), [controller, windows, projectId, canPresent])
  return actions
}
