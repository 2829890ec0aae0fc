/** A look of the built-in style catalogue. Its texts describe how a picture is made, never what it shows. */
export interface WorldStylePreset {
  id: string
  /** Library presets of another tier than "core" are known by their ids, but not offered for selection. */
  tier: 'core' | 'extended'
  /** "live_action" also tells the prompts of asset images to protect real skin and real animals. */
  category: 'live_action' | 'premium_animation' | 'art'
  renderingMedium: 'live_action' | 'animation' | 'art'
  /** Shown where the interface has no translation. */
  displayName?: string
  /**
   * Together with the negative prompt the preset's definition. Profiles are compared with it letter for letter: neither
   * text begins or ends with a blank, and a released text changes only when its fingerprint joins the legacy presets.
   */
  stylePrompt: string
  negativePrompt: string
  /** The negative prompt in the words of Chinese prompts. */
  negativePromptZh: string
  /** The style of a single subject's still image, by language. */
  visualPrompt?: Partial<Record<string, string>>
  /** How the camera and the action move in this style: for whoever writes the storyboard, since each shot has directions of its own. */
  cinematicPrompt?: string
  /** Seconds: the shortest and the usual shot, the usual and the longest scene. */
  pacing?: { shotSeconds: number[]; sceneSeconds: number[] }
}

export type StylePresetTexts = Omit<WorldStylePreset, 'tier' | 'category' | 'renderingMedium'>
