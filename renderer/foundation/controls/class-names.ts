/** Joins class names and leaves out those that don't apply. */
export const classNames = (...names: (string | false | null | undefined)[]) => names.filter(Boolean).join(' ')
