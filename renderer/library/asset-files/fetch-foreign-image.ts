/** The browser lets the page read nothing of other sites, so the main process does. Undefined for any other address. */
export async function fetchForeignImage(url: string): Promise<Blob | undefined> {
  const store = window.tovan?.localStore
  if (!store || !/^https?:/i.test(url) || new URL(url).origin === location.origin) return undefined
  const { mimeType, bytes } = await store.fetchWebImage(url)
  return new Blob([bytes as Uint8Array<ArrayBuffer>], { type: mimeType })
}
