import {
  AudioWaveform,
  Box,
  Boxes,
  FileText,
  Film,
  Image,
  Leaf,
  type LucideIcon,
  Map as MapIcon,
  Palette,
  UserRound,
  Video,
} from 'lucide-react'
import { type AssetMentionKind, type AssetMentionOption, isStyleMentionOption, normalizeMentionLabel } from '#schema/prompts/asset-mentions'

/** In the order of the menu's tabs. */
export const CATEGORY_ICONS = {
  all: Boxes,
  script: FileText,
  world: Leaf,
  image: Image,
  video: Video,
  audio: AudioWaveform,
  style: Palette,
}
export type MentionMenuCategory = keyof typeof CATEGORY_ICONS

const KIND_ICONS: Partial<Record<AssetMentionKind, LucideIcon>> = {
  text: FileText,
  production: Film,
  character: UserRound,
  scene: MapIcon,
  prop: Box,
}

export function getMentionIcon(option: AssetMentionOption): LucideIcon {
  const named = option.kind && KIND_ICONS[option.kind]
  return named ?? CATEGORY_ICONS[mediumOf(option) ?? (option.source === 'world_asset' ? 'world' : 'image')]
}

/** "all" and those that have an option. */
export function offeredCategories(options: readonly AssetMentionOption[]): MentionMenuCategory[] {
  const used = new Set(options.map(getMentionMenuCategory))
  return (Object.keys(CATEGORY_ICONS) as MentionMenuCategory[]).filter((category) => category === 'all' || used.has(category))
}

export function filterMentionOptions(options: readonly AssetMentionOption[], category: MentionMenuCategory, query: string) {
  const wanted = normalizeMentionLabel(query)
  const holds = (text = '') => normalizeMentionLabel(text).includes(wanted)
  return options.filter(
    (option) =>
      !option.isFormerName &&
      (category === 'all' || getMentionMenuCategory(option) === category) &&
      (holds(option.label) || holds(option.description)),
  )
}

function getMentionMenuCategory(option: AssetMentionOption): MentionMenuCategory {
  if (option.kind === 'text' || option.kind === 'production' || option.source === 'script_asset') return 'script'
  return option.source === 'world_asset' ? 'world' : (mediumOf(option) ?? 'image')
}

function mediumOf(option: AssetMentionOption) {
  if (isStyleMentionOption(option)) return 'style'
  if (option.kind === 'video' || option.source === 'video_node') return 'video'
  return option.kind === 'audio' || option.source === 'audio_node' ? 'audio' : undefined
}
