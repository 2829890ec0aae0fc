// Written by scripts/list-style-images.mjs.

/** The blob hashes of the style images that ship with the program. */
export const BUNDLED_STYLE_IMAGE_HASHES: ReadonlySet<string> = new Set<string>([])
