import { expect, test } from 'vitest'
import { createModuleDefinitions, type ModuleOptions } from './module-definitions'

const createData = (type: string, options: ModuleOptions) =>
  createModuleDefinitions((key) => key, options)
    .find((definition) => definition.type === type)!
    .createInitialData()

test('new nodes know the world and where to generate, and leave out what there is none of', () => {
  const options = { activeWorldId: 'world', defaultGenerationMode: 'cloud' } as const
  for (const type of ['image-generation', 'storyboard-guide-board', 'video-generation']) {
    expect(createData(type, options)).toMatchObject({ worldId: 'world', generationMode: 'cloud' })
    expect(createData(type, { activeWorldId: null })).toMatchObject({ generationMode: 'local_byok' })
    expect(createData(type, { activeWorldId: null })).not.toHaveProperty('worldId')
  }
  expect(createData('director-stage', options)).toMatchObject({ worldId: 'world' })
})
