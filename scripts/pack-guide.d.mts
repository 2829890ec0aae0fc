/** The JSON text of the guide's package. */
export function packGuide(): string
