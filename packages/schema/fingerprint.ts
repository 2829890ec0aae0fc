/** 32-bit FNV-1a over the UTF-16 code units of a text, each unit combined whole. */
export function fnv1a32(text: string): number {
  let hash = 2166136261
  for (let index = 0; index < text.length; index += 1) hash = Math.imul(hash ^ text.charCodeAt(index), 16777619)
  return hash >>> 0
}

export function fingerprint(text: string): string {
  return fnv1a32(text).toString(16).padStart(8, '0')
}
