import { sessionImages } from './session-images'
import { sessionPosters } from './session-posters'
import { storedPosters } from './stored-posters'

/** Forgets every picture of the account that was signed in until now. */
export function clearSessionMediaCache(): void {
  sessionImages.cache.clear()
  sessionPosters.cache.clear()
  storedPosters.clear()
}
