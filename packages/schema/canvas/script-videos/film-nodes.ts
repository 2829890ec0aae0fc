import type { CanvasWindow } from '../canvas-document'
import type { WindowModule } from '../create-window-from-module'
import { getDefaultMediaNodeSize } from '../node-sizes'
import type { GeneratedScript } from '../../production/generated-script'
import { readWrittenLanguage, type WrittenLanguage } from '../../text-language'

/** What the nodes of a storyboard's film are called until somebody names them. */
export const FILM_NODE_TITLES = {
  clip: { en: 'Clip', zh: '片段', ja: 'クリップ' },
  group: { en: 'Group of {count}', zh: '{count} 个节点的分组', ja: '{count}個のグループ' },
  composition: { en: 'Composition', zh: '合成', ja: 'コンポジション' },
} satisfies Record<string, Record<WrittenLanguage, string>>

export const titleClip = (index: number, language: WrittenLanguage): string => `${FILM_NODE_TITLES.clip[language]} ${index}`

/** That of the clips which are there, else the film's own: only the interface knows which one it speaks. */
export function readTitleLanguage(clips: readonly CanvasWindow[], { title, shots }: GeneratedScript): WrittenLanguage {
  const isTitled = (language: WrittenLanguage) => clips.some((clip) => clip.title.startsWith(FILM_NODE_TITLES.clip[language]))
  const known = (['en', 'zh', 'ja'] as const).find(isTitled)
  return known ?? readWrittenLanguage([title, ...shots.map((shot) => shot.visualDescription)].join('\n'))
}

export const titleClipGroup = (count: number, language: WrittenLanguage): string =>
  FILM_NODE_TITLES.group[language].replace('{count}', String(count))

export const createInitialComposition = () => ({ clips: [], clipOrderMode: 'automatic', aspectRatioId: 'auto' }) as const

export const videoModule: WindowModule = {
  ...{ type: 'video-generation', title: '', defaultSize: getDefaultMediaNodeSize() },
  createInitialData: () => ({}),
}

export const compositionModule = (language: WrittenLanguage): WindowModule => ({
  ...{ type: 'composition', title: FILM_NODE_TITLES.composition[language], defaultSize: getDefaultMediaNodeSize() },
  createInitialData: createInitialComposition,
})
