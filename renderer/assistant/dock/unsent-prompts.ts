const storageKey = (projectId: string) => `tovan-studio-assistant-prompt:${projectId}`

/** What was being written when the window closed. */
export function readUnsentPrompt(projectId: string): string {
  try {
    return localStorage.getItem(storageKey(projectId)) ?? ''
  } catch {
    return ''
  }
}

export function keepUnsentPrompt(projectId: string, prompt: string): void {
  try {
    if (prompt === '') localStorage.removeItem(storageKey(projectId))
    else localStorage.setItem(storageKey(projectId), prompt)
  } catch {
    // Then it lasts as long as the window.
  }
}
