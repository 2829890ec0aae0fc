import { expect, test } from 'vitest'
import { rowGap } from '#schema/canvas/layout/layout-gaps'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { isStoryboardGuideBoard } from '#schema/canvas/script-shots'
import { createLighthouseScript } from '#schema/scripts/sample-scripts'
import { createStoryboardGuideBoardSourceSignature } from '#interface-rules/guide-boards/board-source'
import { createTestEditor } from '../../workbench/editor/test-editor'
import { generateGuideBoard } from './guide-board-actions'

const script = createLighthouseScript()
const shot = { scriptWindowId: 'script', shotId: 'shot-1', shotIndex: 1 }

function openWithBoard() {
  const data = {
    sourceScriptWindowId: 'script',
    sourceScriptShotId: 'shot-1',
    promptSource: 'user',
    prompt: 'Mara runs',
    videoDurationSeconds: 10,
  }
  const editor = createTestEditor({
    windows: [
      createSampleWindow({ id: 'script', type: 'script', data: { script } }),
      createSampleWindow({ id: 'video', type: 'video-generation', x: 900, y: 1000, data }),
    ],
  })
  generateGuideBoard(editor, { ...shot, sourceVideoWindowId: 'video' })
  const boards = () => editor.documentRef.current.windows.filter(isStoryboardGuideBoard)
  return { editor, boards, board: boards()[0]! }
}

test("a video's board stands above it, follows its prompt, and is up to date", () => {
  const { editor, board } = openWithBoard()
  expect(board.y + board.height).toBe(1000 - rowGap)
  expect(board.data).toMatchObject({
    status: 'queued',
    generationOwner: 'desktop_ui',
    prompt: expect.stringMatching(/12 panels[^]*Primary shot: Mara runs[^]*Follow the current/u),
    storyboardGuideBinding: { version: 1, sourceSignature: createStoryboardGuideBoardSourceSignature({ script, shotId: 'shot-1' }) },
  })
  expect(editor.documentRef.current.connections).toEqual(
    expect.arrayContaining([
      expect.objectContaining({ fromWindowId: 'script', toWindowId: board.id }),
      expect.objectContaining({ fromWindowId: board.id, toWindowId: 'video' }),
    ]),
  )
})

test('a shot has one board, which keeps its shot and is not queued twice', () => {
  const { editor, board, boards } = openWithBoard()
  generateGuideBoard(editor, shot)
  expect(editor.get().selectedWindowId).toBe(board.id)
  generateGuideBoard(editor, { ...shot, boardWindowId: board.id })
  expect(boards()).toEqual([board])
  editor.updateWindowDataWithoutHistory(board.id, { status: 'complete' })
  generateGuideBoard(editor, { scriptWindowId: 'script', shotId: 'shot-2', shotIndex: 1, boardWindowId: board.id })
  expect(boards()[0]?.data.status).toBe('complete')
})

test('undo and redo never buy a finished board again', () => {
  const { editor, board, boards } = openWithBoard()
  editor.updateWindowDataWithoutHistory(board.id, { status: 'complete', imageBlobHash: 'first' })
  generateGuideBoard(editor, { ...shot, boardWindowId: board.id })
  expect(boards()[0]?.data).toMatchObject({ status: 'queued', storyboardGuideBinding: { version: 2 } })
  editor.updateWindowDataWithoutHistory(board.id, { status: 'complete', imageBlobHash: 'second' })
  for (const step of [editor.undo, editor.undo, editor.redo, editor.redo]) step()
  expect(boards()[0]?.data).toMatchObject({ status: 'complete', imageBlobHash: 'second' })
})
