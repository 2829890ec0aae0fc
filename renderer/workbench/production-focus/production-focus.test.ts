import { expect, onTestFinished, test, vi } from 'vitest'
import { createSampleConnection, createSampleWindow } from '#schema/canvas/sample-canvas'
import { createTestEditor } from '../editor/test-editor'
import { litScope, PRODUCTION_SCOPE_HOVER_OPEN_DELAY_MS, productionFocusActions } from './production-focus'

function openCanvas() {
  const windows = [
    createSampleWindow({ id: 'story' }),
    createSampleWindow({ id: 'script', type: 'script' }),
    createSampleWindow({ id: 'note' }),
  ]
  const editor = createTestEditor({ windows, connections: [createSampleConnection('story', 'script')] })
  const actions = productionFocusActions(editor)
  onTestFinished(actions.follow())
  return { editor, actions, lit: () => [...(litScope.get(editor)?.windowIds ?? [])] }
}

const pressElsewhere = () => document.body.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))

test('a pointer that only crosses a script lights nothing; one that rests does', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { editor, actions, lit } = openCanvas()
  actions.handleProductionHoverChange('script', true)
  vi.advanceTimersByTime(PRODUCTION_SCOPE_HOVER_OPEN_DELAY_MS - 1)
  actions.handleProductionHoverChange('script', false)
  vi.advanceTimersByTime(1)
  expect(lit()).toEqual([])
  actions.handleProductionHoverChange('script', true)
  vi.runAllTimers()
  expect(lit()).toEqual(['script', 'story'])
  editor.selectWindow('note')
  expect(lit(), 'what is selected stays lit').toEqual(['script', 'story', 'note'])
})

test('a click holds the production until the next press elsewhere, immersion until Escape', () => {
  const { editor, actions, lit } = openCanvas()
  actions.selectWindowWithProductionScope('script')
  expect(lit()).toEqual(['script', 'story'])
  pressElsewhere()
  expect(lit()).toEqual([])
  actions.selectWindowWithProductionScope('script')
  editor.createModuleWithData('text-editor', { text: 'Chapter two' }, { x: 0, y: 0 })
  expect(lit(), 'what is pasted is dimmed').toEqual([])

  actions.enterProductionImmersion('script')
  pressElsewhere()
  actions.selectWindowWithProductionScope('note')
  expect(lit()).toEqual(['script', 'story'])
  window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
  expect(lit()).toEqual([])
})

test('immersion ends with its script, and does not come back with it', () => {
  const { editor, actions, lit } = openCanvas()
  const whole = editor.documentRef.current
  actions.enterProductionImmersion('script')
  editor.saveDocument({ ...whole, windows: [], connections: [] })
  editor.saveDocument(whole)
  expect(lit()).toEqual([])
})
