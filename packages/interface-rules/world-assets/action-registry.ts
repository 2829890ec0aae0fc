export interface WorldAssetActionRegistry {
  /** False while another action holds the key. */
  tryAcquire: (key: string) => boolean
  release: (key: string) => void
  isLocked: (key: string) => boolean
}

/** Keeps an asset to one action at a time. */
export function createWorldAssetActionRegistry(): WorldAssetActionRegistry {
  const locked = new Set<string>()
  return {
    tryAcquire(key) {
      if (locked.has(key)) return false
      locked.add(key)
      return true
    },
    release: (key) => void locked.delete(key),
    isLocked: (key) => locked.has(key),
  }
}
