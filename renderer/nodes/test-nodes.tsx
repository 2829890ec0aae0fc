/*
 * Sets up a canvas for browser tests, with the providers that nodes need, and hands back the
 * editor, the screen and a way to read a node's data. Additional elements share the same editor
 * but stand outside the sized canvas box.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { type ReactNode } from 'react'
import { render } from 'vitest-browser-react'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { TooltipProvider } from '../foundation/overlays'
import { I18nProvider } from '../foundation/texts/i18n'
import { EditorContext } from '../workbench/editor/editor-context'
import type { EditorState } from '../workbench/editor/editor-state'
import { createTestEditor } from '../workbench/editor/test-editor'
import { CanvasNodes } from './canvas-nodes'
import { useCanvasRenderPlan } from './use-canvas-render-plan'

/** For tests: these nodes on a canvas of 1200 × 800 pixels, with whatever else is asked for. */
export async function renderNodes(windows: CanvasWindow[], state: Partial<EditorState> = {}, others?: ReactNode) {
  // The given state is spread last, so a test can replace the viewport size too. The box below
  // keeps its 1200 × 800 regardless.
  const editor = createTestEditor({ windows }, { viewportSize: { width: 1200, height: 800 }, ...state })
  const screen = await render(
    <QueryClientProvider client={new QueryClient()}>
      <I18nProvider>
        <TooltipProvider>
          <EditorContext value={editor}>
            <div style={{ position: 'relative', width: 1200, height: 800 }}>
              <PlannedNodes />
            </div>
            {others}
          </EditorContext>
        </TooltipProvider>
      </I18nProvider>
    </QueryClientProvider>,
  )
  // Reads the document at the time of the call, so it sees edits made after rendering. An unknown
  // id gives undefined.
  const dataOf = (id: string) => editor.documentRef.current.windows.find((window) => window.id === id)?.data
  return { editor, screen, dataOf }
}

/**
 * A component of its own because the plan's hook reads the editor from the context, which exists
 * only below the provider.
 */
function PlannedNodes() {
  return <CanvasNodes plan={useCanvasRenderPlan()} />
}
