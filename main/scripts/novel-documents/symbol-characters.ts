/** What the font Symbol draws for the codes from 0x20 to 0x7E, and from 0xA0 to 0xE5. A blank stands for a part of a larger sign. */
const LOW = ' !∀#∃%&∋()∗+,−./0123456789:;<=>?≅ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖ[∴]⊥_ αβχδεφγηιϕκλμνοπθρστυϖωξψζ{|}∼'
const HIGH = '€ϒ′≤⁄∞ƒ♣♦♥♠↔←↑→↓°±″≥×∝∂•÷≠≡≈…  ↵ℵℑℜ℘⊗⊕∅∩∪⊃⊇⊄⊂⊆∈∉∠∇®©™∏√⋅¬∧∨⇔⇐⇑⇒⇓◊〈®©™∑'
/** Word keeps the codes of symbol fonts in this private range. */
const PRIVATE_CODES = 0xf000

/** The character for an inserted symbol; none for the pictures of fonts such as Wingdings. */
export function symbolCharacter(font: string | undefined, code: number): string {
  const isPrivate = (code & ~0xff) === PRIVATE_CODES
  if (font === 'Symbol' && (isPrivate || code <= 0xff)) return LOW[(code & 0xff) - 0x20] ?? HIGH[(code & 0xff) - 0xa0] ?? ''
  return !isPrivate && code >= 0x20 && code <= 0x10ffff ? String.fromCodePoint(code) : ''
}
