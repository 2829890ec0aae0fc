import { createHash } from 'node:crypto'

const BYTE_ORDER_MARK = '\uFEFF'

/** The text that a migration's checksum is taken of: the same however a tool has saved its line ends. */
function canonicalMigrationSql(sql: string): string {
  const text = sql.startsWith(BYTE_ORDER_MARK) ? sql.slice(1) : sql
  return text.replace(/\r\n?/g, '\n')
}

/** SHA-256 as 64 lower-case hexadecimal digits. */
export function hashSql(sql: string): string {
  return createHash('sha256').update(sql, 'utf8').digest('hex')
}

export function checksum(sql: string): string {
  return hashSql(canonicalMigrationSql(sql))
}

/** The checksums under which older builds may have recorded this very text, saved in another encoding. */
function equivalentMigrationEncodingChecksums(sql: string): Set<string> {
  const text = canonicalMigrationSql(sql)
  const unterminated = text.replace(/\n$/, '')
  const withCrLf = (value: string) => value.replaceAll('\n', '\r\n')
  const encodings = [
    sql,
    text,
    withCrLf(text),
    unterminated,
    withCrLf(unterminated),
    BYTE_ORDER_MARK + text,
    BYTE_ORDER_MARK + withCrLf(text),
  ]
  return new Set(encodings.map(hashSql))
}

export function isEquivalentMigrationEncodingChecksum(value: string, sql: string): boolean {
  return equivalentMigrationEncodingChecksums(sql).has(value)
}
