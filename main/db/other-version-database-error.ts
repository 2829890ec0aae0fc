/** The file has migrations that this build doesn't know as they are. It was refused before anything was written. */
export class OtherVersionDatabaseError extends Error {}
