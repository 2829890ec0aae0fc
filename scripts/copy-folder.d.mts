export function copyFolder(source: string, target: string, options?: { preserveTimestamps?: boolean }): void
