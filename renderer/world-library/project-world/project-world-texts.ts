/*
 * Holds the pattern for a new world's name, whose {title} is filled in by suggestWorldName.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

export const projectWorldTexts = {
  canvas: {
    scriptDialog: {
      generatedNaming: {
        worldName: { en: 'World of {title}', zh: '{title}的世界', ja: '{title}のワールド' },
      },
    },
  },
} satisfies TextTree
