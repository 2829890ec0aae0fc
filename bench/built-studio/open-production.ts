/*
 * Prepares a throwaway data folder with one large project, runs the built studio on it and hands
 * the open page to a measure. The project is written straight through the store, which is closed
 * again before the studio starts on the same folder. Whether the measure succeeds or throws, the
 * studio is ended first, then the display is closed and the folder deleted.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { openTestDisplay } from '../../main/platform/windows/test-display'
import { LocalStore } from '../../main/store'
import { createSampleWindow } from '../../packages/schema/canvas/sample-canvas'
import { createStoredProduction } from '../../packages/schema/canvas/sample-production'
import { runStudio } from './run-studio'

/** The one node that lies apart from the production, in the upper left of the window. */
export const WRITTEN_NODE = '[data-canvas-window][data-node-id="written"]'

/** Starts the built studio, and opens a project with 500 nodes for the measure. */
export async function withOpenProduction(measure: (page: Page, projectId: string) => Promise<void>, environment = {}): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'tovan-bench-'))
  const projectId = storeProject(folder)
  const closeDisplay = await openTestDisplay()
  try {
    const { page, quit } = await runStudio(join(folder, 'data'), environment)
    try {
      // Finds the project by its exact name, which must stay the one given to createProject below.
      await page.getByText('Production', { exact: true }).first().click()
      await measure(page, projectId)
    } finally {
      await quit()
    }
  } finally {
    closeDisplay()
    // Files may still be held for a moment after the studio has ended, so deleting is tried again
    // up to ten times.
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
  }
}

function storeProject(folder: string): string {
  const store = new LocalStore({ userDataFolder: join(folder, 'data') })
  const production = createStoredProduction(500)
  const place = { x: -700, y: 0, width: 480, height: 270 }
  // The id has to stay the one that WRITTEN_NODE selects by.
  const written = createSampleWindow({ id: 'written', type: 'video-generation', ...place, data: { prompt: 'Rain. ' } })
  const document = { ...production, windows: [...production.windows, written], viewport: { x: 600, y: 200, zoom: 0.5 } }
  const { id } = store.projects.createProject('Production')
  store.canvas.saveCanvasDocument(id, document)
  // The folder must exist and be known to the store, because runStudio waits until the studio
  // reports its workspace as writable.
  mkdirSync(join(folder, 'workspace'))
  store.workspaces.setLocalWorkspaceFolderPath(join(folder, 'workspace'))
  store.close()
  return id
}
