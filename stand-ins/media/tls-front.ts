/*
 * Puts TLS in front of a plain loopback port: it decrypts what arrives, pipes the bytes to the
 * service and pipes the answer back, without looking at the HTTP inside. Each start makes a new
 * key and certificate, and the certificate alone goes to a temporary folder, where another process
 * can read it until close removes it.
 */
import { generateKeyPairSync, sign, X509Certificate } from 'node:crypto'
import { once } from 'node:events'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { type AddressInfo, connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pipeline } from 'node:stream'
import { createServer } from 'node:tls'

/** Offers a loopback service under HTTPS too. A program trusts it when NODE_EXTRA_CA_CERTS names `certificatePath`. */
export async function startTlsFront(origin: string) {
  const { key, cert } = createLoopbackCertificate()
  const folder = await mkdtemp(join(tmpdir(), 'tovan-certificate-'))
  const certificatePath = join(folder, 'loopback.pem')
  await writeFile(certificatePath, cert)
  // The socket is both source and destination. The empty callback receives the error when either
  // side hangs up.
  const server = createServer({ key, cert }, (socket) =>
    pipeline(socket, connect(Number(new URL(origin).port), '127.0.0.1'), socket, () => {}),
  )
  // Port 0 lets the system choose, so the address can be read only after this event.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return {
    origin: `https://127.0.0.1:${(server.address() as AddressInfo).port}`,
    certificatePath,
    async close() {
      server.close()
      await rm(folder, { recursive: true, force: true })
    },
  }
}

/** Self-signed, for 127.0.0.1 alone. Node reads certificates but makes none, so this writes the few fields in DER. */
function createLoopbackCertificate() {
  const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' })
  const sequence = (...parts: Buffer[]) => der(0x30, ...parts)
  const hex = (digits: string) => Buffer.from(digits, 'hex')
  // UTCTime has a two-digit year and no punctuation or fractions: a time of 05:06:07.089Z ends up
  // as 050607Z.
  const daysFromNow = (days: number) =>
    der(0x17, Buffer.from(new Date(Date.now() + days * 86_400_000).toISOString().replace(/^\d\d|[-:T]|\.\d+/g, '')))
  const ecdsaWithSha256 = sequence(der(0x06, hex('2a8648ce3d040302')))
  // Used below as issuer and as subject, which makes the certificate self-signed.
  const name = sequence(der(0x31, sequence(der(0x06, hex('550403')), der(0x0c, Buffer.from('Stand-in')))))
  const loopbackAddress = sequence(der(0x06, hex('551d11')), der(0x04, sequence(der(0x87, hex('7f000001')))))
  const [version3, serial] = [der(0xa0, der(0x02, hex('02'))), der(0x02, hex('01'))]
  const subjectKey = publicKey.export({ type: 'spki', format: 'der' })
  const validity = sequence(daysFromNow(-1), daysFromNow(7))
  const fields = sequence(version3, serial, ecdsaWithSha256, name, validity, name, subjectKey, der(0xa3, sequence(loopbackAddress)))
  // The signature covers the exact bytes of the fields, and the algorithm must be the one named
  // inside them. The zero byte says that the bit string has no unused bits.
  const signed = sequence(fields, ecdsaWithSha256, der(0x03, hex('00'), sign('sha256', fields, privateKey)))
  return { key: privateKey.export({ type: 'pkcs8', format: 'pem' }), cert: new X509Certificate(signed).toString() }
}

function der(tag: number, ...parts: Buffer[]): Buffer {
  const content = Buffer.concat(parts)
  const { length } = content
  // Lengths under 128 take one byte, longer ones a prefix: 100 is 64, 200 is 81 c8, 300 is 82 01
  // 2c. Two length bytes reach to 65535.
  const size = length < 0x80 ? [length] : length < 0x100 ? [0x81, length] : [0x82, length >> 8, length & 0xff]
  return Buffer.concat([Buffer.from([tag, ...size]), content])
}
