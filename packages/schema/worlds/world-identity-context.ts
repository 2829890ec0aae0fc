export type WorldIdentity = {
  id: string
  name: string
  gender?: string
  description?: string
}

/** What a language model is told of a world, so that it knows the world's characters, scenes and props again in a story. */
export type WorldIdentityContext = {
  worldId: string
  worldName: string
  lore?: string
  stylePrompt?: string
  styleNegativePrompt?: string
  characters: WorldIdentity[]
  scenes: WorldIdentity[]
  props: WorldIdentity[]
}
