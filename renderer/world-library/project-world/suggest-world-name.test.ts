/*
 * Checks which name is offered for a new world, on a canvas where one story node feeds a script.
 */
import { expect, test } from 'vitest'
import { createSampleConnection, createSampleWindow } from '#schema/canvas/sample-canvas'
import { createTestEditor } from '../../workbench/editor/test-editor'
import { suggestWorldName } from './suggest-world-name'

// Default project names in three languages give way to the story's title, and a default title such
// as 'Text2' leaves only the fallback. 'Dr. No' must stay whole, though it has a dot like a file
// name.
test.each([
  ['Harbour', 'Ferry.txt', 'World of Harbour'],
  ['Untitled project 2', 'The Last Ferry.en.docx', 'World of The Last Ferry'],
  ['未命名项目 1', '最后一班渡船.txt', 'World of 最后一班渡船'],
  ['無題のプロジェクト 3', 'Dr. No', 'World of Dr. No'],
  ['Untitled project 1', 'Text2', 'Untitled World'],
  ['', 'テキスト1', 'Untitled World'],
])('a World of the project "%s" with the story "%s" begins as "%s"', (name, title, expected) => {
  const other = createSampleWindow({ id: 'other', type: 'text-editor', title: 'Notes.txt' })
  const story = createSampleWindow({ id: 'story', type: 'text-editor', title })
  const script = createSampleWindow({ id: 'script', type: 'script', title: 'Production1' })
  // Only the story is connected, so 'Notes.txt' must not be picked although it comes first.
  const editor = createTestEditor({ windows: [other, story, script], connections: [createSampleConnection('story', 'script')] })
  editor.set({ project: { ...editor.get().project, name } })
  expect(suggestWorldName(editor, 'script')).toBe(expected)
})
