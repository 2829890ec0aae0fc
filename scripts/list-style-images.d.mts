export function listStyleImages(): string[]
