/*
 * Registers one element three times under two roles and checks, through a child of it, that
 * membership ends with the last registration.
 */
import { expect, test } from 'vitest'
import { FloatingSurfaceBoundaryRegistry } from './floating-surface-boundary-registry'

test('an element belongs to a surface until its last registration is taken back', () => {
  const registry = new FloatingSurfaceBoundaryRegistry()
  const trigger = document.createElement('button')
  const icon = trigger.appendChild(document.createElement('i'))
  const takeBackFirst = registry.register(trigger, 'trigger')
  const takeBackSecond = registry.register(trigger, 'trigger')
  const takeBackPortal = registry.register(trigger, 'portal')
  takeBackFirst()
  // A repeated call must not count twice: of two trigger registrations one is still left.
  takeBackFirst()
  expect(registry.containsTrigger(icon)).toBe(true)
  takeBackSecond()
  expect(registry.containsTrigger(icon)).toBe(false)
  // The trigger role has gone, but the portal role still keeps the element inside.
  expect(registry.contains(icon)).toBe(true)
  takeBackPortal()
  expect(registry.contains(icon)).toBe(false)
})
