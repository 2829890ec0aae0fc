const RESOURCES = '<< /Font << /F1 3 0 R >> >>'
const FIRST_PAGE = 6

/** For tests: a page for each text, in a font that leaves it to the reader which characters its codes mean. */
export function createSamplePdf(texts: readonly string[], trailer = ''): Uint8Array {
  const pages = texts.flatMap((text, index) => {
    const codes = Buffer.from(text, 'utf16le').swap16().toString('hex')
    const content = text && `BT /F1 20 Tf 50 700 Td <${codes}> Tj ET`
    const contentNumber = FIRST_PAGE + index * 2 + 1
    return [
      `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 600 800] /Resources ${RESOURCES} /Contents ${contentNumber} 0 R >>`,
      `<< /Length ${content.length} >> stream\n${content}\nendstream`,
    ]
  })
  const kids = texts.map((_, index) => `${FIRST_PAGE + index * 2} 0 R`).join(' ')
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    `<< /Type /Pages /Kids [${kids}] /Count ${texts.length} >>`,
    '<< /Type /Font /Subtype /Type0 /BaseFont /Song /Encoding /UniGB-UCS2-H /DescendantFonts [4 0 R] >>',
    '<< /Type /Font /Subtype /CIDFontType0 /BaseFont /Song /CIDSystemInfo << /Registry (Adobe) /Ordering (GB1) /Supplement 2 >> /FontDescriptor 5 0 R >>',
    '<< /Type /FontDescriptor /FontName /Song /Flags 4 /FontBBox [0 0 1000 1000] /Ascent 800 /Descent -200 >>',
    ...pages,
  ]
  // Readers find the objects without a table of their places.
  const body = objects.map((object, index) => `${index + 1} 0 obj ${object} endobj`).join('\n')
  return Buffer.from(`%PDF-1.4\n${body}\ntrailer << /Root 1 0 R ${trailer} >>\n%%EOF`)
}
