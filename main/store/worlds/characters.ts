import { settleCharacterVoices } from '#schema/worlds/character-voices'
import type { StoreCore } from '../store-core'

export class Characters {
  readonly #core: StoreCore

  constructor(core: StoreCore) {
    this.#core = core
  }

  /** Brings the voices that the program chose up to date, in every world that the account sees. Returns how many characters changed. */
  repairAutomaticVoiceProfiles(): number {
    return this.#core.write(() => {
      const counts = this.#core.repositories.worlds.listWorlds().map(({ id }) => this.#repairWorld(id))
      const repaired = counts.reduce((sum, count) => sum + count, 0)
      if (repaired > 0) this.#core.emitChange('worlds')
      return repaired
    }, 'none')
  }

  #repairWorld(worldId: string): number {
    const { worlds } = this.#core.repositories
    const characters = worlds.listCharacters(worldId)
    const repairs = settleCharacterVoices(worldId, characters).flatMap(({ id, gender, voiceProfile }, index) => {
      const stored = characters[index]!
      const hasNewVoice = JSON.stringify(voiceProfile) !== JSON.stringify(stored.voiceProfile)
      return hasNewVoice || gender !== stored.gender ? [{ id, patch: { gender, ...(hasNewVoice && { voiceProfile }) } }] : []
    })
    // Not queued for the cloud: this runs before the first pull, and an outdated world would win over another device's work.
    for (const { id, patch } of repairs) worlds.updateCharacter(id, patch)
    return repairs.length
  }
}
