/*
 * Pins the SQL of the catalogued migrations to checksums written down here. The test hashes the
 * texts, keeps the first 16 of the 64 digits and compares the whole map, so an edited, missing,
 * renumbered or newly added migration fails until the list agrees.
 */
import { expect, test } from 'vitest'
import { migrations } from './migration-catalogue'
import { checksum } from './migration-checksum'

/** How the checksums begin. A new migration adds its line; an existing line never changes. */
const FROZEN = {
  '0001': 'cd8d7fb6f1893074',
  '0002': '21d0b76277fd96b6',
  '0003': '20d709afc7b351aa',
  '0004': '8cd1460fb26cbf3d',
  '0005': 'de630d30be607a2e',
  '0006': '0634642dafb1c1ed',
  '0007': 'd7cdc9ad8f99d169',
  '0008': 'ca8bdd776b0bc74b',
  '0009': '1da475356b510a1a',
  '0010': '73980608853488fd',
  '0011': '5a1930a88b7b1955',
  '0012': 'd370d8a148af65a7',
  '0013': 'd49acd80c32d73c8',
  '0014': 'a65b41a5aab821d0',
  '0015': 'ffd49002405e5bbe',
  '0016': '5e23428d09af75ba',
  '0017': '090928f27afd4ae0',
  '0018': '29b80ba1d173430b',
  '0019': 'd096ee76b01474d0',
  '0020': '9946028e6936c6cd',
  '0021': '4751e5c69f7470a7',
  '0022': '26bec15b184f6154',
  '0023': '2073c9a4819470bd',
  '0024': '7c4da88934af33f9',
  '0025': 'ee753e653b55b0d8',
  '0026': '05a57d15dd37952c',
  '0027': '37a4bf202ea7295b',
  '0028': 'ebe47cd7e12b6174',
  '0029': '5a421446a613a763',
  '0030': '8b30c88416f73bbf',
  '0031': 'f09cb7121b185f7d',
  '0032': '4144cd8d8e2e8fcb',
  '0033': 'a09812183c960ab9',
  '0034': 'dc42ffb996d02ac6',
  '0035': '918f5c7fdedf4343',
  '0036': '49aa9829f64c1cc5',
  '0037': '2486ec24647acbbb',
  '0038': '8e0ca68fd478faa9',
}

test('no text of a migration changes, not even a comment: every database that has run it would be refused', () => {
  // The checksum is taken after a byte order mark is dropped and line ends become \n, so a
  // checkout with CRLF still passes. Only version and text are compared; the name may differ.
  expect(Object.fromEntries(migrations.map(({ version, sql }) => [version, checksum(sql).slice(0, 16)]))).toEqual(FROZEN)
})
