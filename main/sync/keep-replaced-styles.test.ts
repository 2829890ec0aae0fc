import { expect, test } from 'vitest'
import { parseWorldStyle, serializeWorldStyle, type WorldStyleProfile } from '#schema/production/styles/world-style'
import { shareProject, type TestDevice } from './test-devices'

test('of a style that two devices have rewritten apart both versions stay, and nothing is doubled when only one did', async () => {
  const { home, studio, worldId } = await shareProject()
  const ink: WorldStyleProfile = { id: 'ink', name: 'Ink', stylePrompt: 'Ink', styleRefBlobs: [] }
  const write = ({ store }: TestDevice, change: Partial<WorldStyleProfile>) =>
    store.worlds.updateWorld(worldId, { style: serializeWorldStyle({ defaultProfileId: 'ink', profiles: [{ ...ink, ...change }] }) })
  const read = ({ store }: TestDevice) =>
    parseWorldStyle(store.worlds.getWorld(worldId)!.world.style).profiles.map(({ name, stylePrompt, negativePrompt }) =>
      [name, stylePrompt, negativePrompt].filter(Boolean).join(': '),
    )
  write(home, {})
  for (const device of [home, studio]) await device.sync()
  write(home, { stylePrompt: 'Wet ink' })
  write(studio, { negativePrompt: 'Colour' })
  for (const device of [home, studio, home]) await device.sync()
  expect([home, studio].map(read)).toEqual([['Ink: Wet ink: Colour'], ['Ink: Wet ink: Colour']])

  write(home, { stylePrompt: 'Dry ink' })
  write(studio, { stylePrompt: 'Ink on silk' })
  for (const device of [home, studio, home]) await device.sync()
  const both = ['Ink: Ink on silk', 'Ink-1: Dry ink']
  expect([home, studio].map(read)).toEqual([both, both])
})
