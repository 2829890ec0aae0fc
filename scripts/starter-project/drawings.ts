/**
 * The pictures of the starter project, as SVG of 320 by 180. Scenes move: `time` runs from 0 to 1 over a clip, and everything
 * that sways or glitters does so a whole number of times.
 */

const TURN = 2 * Math.PI

/**
 * There is no width or height, so the size in pixels follows from the density at which the caller
 * renders it.
 */
const picture = (content: string) => `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 320 180">${content}</svg>`

/**
 * Makes a gradient that shapes use as `url(#id)`. Ids must differ within one picture but can
 * return in another, since each picture is a document of its own.
 */
function gradient(
  kind: 'linear' | 'radial',
  id: string,
  place: string,
  stops: [offset: number, color: string, opacity?: number][],
): string {
  const marks = stops.map(([offset, color, opacity = 1]) => `<stop offset="${offset}" stop-color="${color}" stop-opacity="${opacity}"/>`)
  return `<${kind}Gradient id="${id}" ${place}>${marks.join('')}</${kind}Gradient>`
}

/**
 * Both places are fractions of the painted shape's own box, not picture units. One gradient thus
 * fits shapes of any size, as `glow` does for the sun and the lamp.
 */
const DOWN = 'x1="0" y1="0" x2="0" y2="1"'
const AROUND = 'cx="0.5" cy="0.5" r="0.5"'

/** Short strokes of light on the water. */
function glitter(time: number, { x, y, width, rows, color }: { x: number; y: number; width: number; rows: number; color: string }): string {
  return Array.from({ length: rows }, (_, row) => {
    // Lower rows sway further, 2 units in the first and 6.8 in the seventh, and each starts 0.37
    // of a swing later than the one above, so they do not move as a block.
    const sway = Math.sin(TURN * (2 * time + row * 0.37)) * (2 + row * 0.8)
    // The last factor stays between 0.5 and 1, so a stroke shrinks but never vanishes or turns
    // inside out. With a width of 56 the first row's half is 28 at time 0 and 14 at its shortest.
    const half = (width / 2) * (1 + 0.3 * Math.sin(row * 2.4)) * (0.75 + 0.25 * Math.cos(TURN * (3 * time + row * 0.23)))
    // Fades with distance down the water: with seven rows from 0.6 to 0.3.
    const opacity = 0.6 - row * (0.35 / rows)
    const lineY = y + row * 7
    return `<path d="M${x - half + sway} ${lineY}H${x + half + sway}" stroke="${color}" stroke-width="1.5" stroke-linecap="round" opacity="${opacity}"/>`
  }).join('')
}

/** Dusk. The lamp is lit, and its beam goes round. */
export function drawLighthouse(time: number): string {
  // Dark until 0.16, then fully lit from 0.285 on, which in a clip of 5 seconds is from 0.8 to
  // about 1.4 seconds.
  const lit = Math.min(1, Math.max(0, (time - 0.16) * 8))
  // One and a half turns over the clip, starting a tenth of a turn before the beam points fully
  // left.
  const angle = TURN * (time * 1.5 - 0.1)
  // Splits the direction into its part across the picture and its part toward the viewer. The
  // first shapes the beam, the second enlarges the glow around the lamp.
  const [side, ahead] = [Math.cos(angle), Math.sin(angle)]
  // A positive `side` points left. At full length the beam ends at 234 - 260 = -26, beyond the
  // picture's edge; to the right it ends at 494.
  const reach = -260 * side
  const spread = 8 + 26 * Math.abs(side)
  // Length and opacity both reach 0 as `side` changes sign, so the switch from one gradient to the
  // other cannot be seen. Two are needed because the bright end must stay at the lamp.
  const beam = `<path d="M234 58L${234 + reach} ${40 - spread}V${40 + spread}z" fill="url(#${side > 0 ? 'beamLeft' : 'beamRight'})" opacity="${lit * Math.abs(side) * 0.6}"/>`
  // The sea begins at 120, so the sun's middle crosses the horizon at two thirds of the clip. The
  // `aboveSea` clip cuts off what lies below.
  const sunY = 112 + 12 * time
  const birds = [
    [130, 60, 6],
    [150, 70, 5],
    [118, 76, 4],
  ].map(([x = 0, y = 0, size = 0], index) => {
    // Stays between 0.15 and 0.85 of the size. It must not become negative, because the path below
    // writes a minus sign in front of it and two in a row would break the path.
    const wing = size * (0.5 + 0.35 * Math.sin(TURN * (7 * time + index * 0.3)))
    return `<path d="M${x - 46 * time} ${y - 8 * time}q${size / 2}-${wing} ${size} 0 ${size / 2}-${wing} ${size} 0"/>`
  })
  // The scene grows by 7 percent around the point 234, 70 by the tower, which therefore stays in
  // place. A factor below 1 would uncover the picture's edges.
  const zoom = 1 + 0.07 * time
  // Later shapes cover earlier ones: the beam comes before the rocks and the tower so that it
  // passes behind them, and the lamp's glow comes after the tower so that it shines over it.
  return picture(`<defs>
    ${gradient('linear', 'sky', DOWN, [
      [0, '#1F2444'],
      [0.36, '#59406B'],
      [0.6, '#C7685E'],
      [0.74, '#F2B26B'],
    ])}
    ${gradient('linear', 'sea', DOWN, [
      [0, '#A8564F'],
      [0.3, '#4A3A5A'],
      [1, '#141A2E'],
    ])}
    ${gradient('linear', 'beamLeft', 'x1="1" y1="0" x2="0" y2="0"', [
      [0, '#FFF2C9', 0.9],
      [1, '#FFF2C9', 0],
    ])}
    ${gradient('linear', 'beamRight', 'x1="0" y1="0" x2="1" y2="0"', [
      [0, '#FFF2C9', 0.9],
      [1, '#FFF2C9', 0],
    ])}
    ${gradient('radial', 'glow', AROUND, [
      [0, '#FFE9B0'],
      [0.4, '#FFC878', 0.5],
      [1, '#FFC878', 0],
    ])}
    <clipPath id="aboveSea"><rect width="320" height="120"/></clipPath></defs>
    <g transform="translate(234 70) scale(${zoom}) translate(-234 -70)">
    <rect width="320" height="180" fill="url(#sky)"/>
    <g clip-path="url(#aboveSea)"><circle cx="86" cy="${sunY}" r="46" fill="url(#glow)"/><circle cx="86" cy="${sunY}" r="12" fill="#FFE7B3"/></g>
    <g transform="translate(${8 * time} 0)"><path d="M-20 66c60-8 94 4 132-2s60-10 96-4 70-2 132-8v10c-60 8-98 2-132 6s-70 8-100 4-70-2-128 4z" fill="#F5B77A" opacity=".2"/>
    <path d="M60 40c30-6 60 2 96-2 24-3 40-2 58 1-30 6-54 4-78 6s-50 2-76-5z" fill="#E79A86" opacity=".2"/></g>
    <rect y="120" width="320" height="60" fill="url(#sea)"/>
    ${glitter(time, { x: 86, y: 126, width: 56, rows: 7, color: '#FFD08C' })}
    ${beam}
    <path d="M178 180c6-26 18-42 34-50 12-6 30-8 46-4 22 5 44 14 62 34v20z" fill="#0F1223"/>
    <path d="M196 180c8-20 20-34 38-40 20-6 52 4 86 28v12z" fill="#171A30"/>
    <path d="M224 128l4-60h12l4 60z" fill="#EADFD2"/><path d="M225.6 106l1.3-18h14.200l1.3 18z" fill="#B8493E"/>
    <path d="M234 68h6l4 60h-10z" fill="#0F1223" opacity=".34"/><rect x="225" y="64" width="18" height="4" fill="#20233B"/>
    <rect x="228.5" y="53" width="11" height="11" fill="#3A3A52"/><rect x="228.5" y="53" width="11" height="11" fill="#FFE9B0" opacity="${lit}"/>
    <path d="M226 53l8-8 8 8z" fill="#20233B"/>
    <circle cx="234" cy="58.5" r="${15 + 12 * Math.max(0, ahead)}" fill="url(#glow)" opacity="${lit}"/>
    <path d="M256 130v-13h20v13zM254 117l12-8 12 8z" fill="#0B0D1A"/><rect x="262" y="121" width="4.5" height="5" fill="#F7BE6B"/>
    <g stroke="#2A2440" stroke-width="1.2" fill="none">${birds.join('')}</g></g>`)
}

/** Evening. Lanterns sway over the water, and a boat crosses it. */
export function drawHarbour(time: number): string {
  const lanterns = [34, 66, 100, 136, 172, 206, 240, 272].map((x, index) => {
    // The same curve as the cord's, 7 lower: at x = 136 the cord hangs at about 48.2 and the
    // lantern's middle at 55.2. Change both together, or the lanterns leave the cord.
    const y = 37 + 23 * Math.sin((Math.PI * (x + 26)) / 330) - x * 0.035
    // Up to 7 degrees each way, turned about the point on the cord, with each lantern 0.13 of a
    // swing ahead of the one before it.
    const swing = 7 * Math.sin(TURN * (2 * time + index * 0.13))
    const color = index % 3 === 0 ? '#FFC46A' : '#F0663F'
    const light = 0.72 + 0.14 * Math.sin(TURN * (3 * time + index * 0.29))
    return `<g transform="rotate(${swing} ${x} ${y - 7})"><path d="M${x} ${y - 7}v3M${x} ${y + 5}v4" stroke="#E8A25C"/>
      <circle cx="${x}" cy="${y}" r="14" fill="url(#lamp)" opacity="${light}"/><ellipse cx="${x}" cy="${y}" rx="4.4" ry="5.2" fill="${color}"/></g>
      ${glitter(time + index * 0.11, { x, y: 134 + (index % 3) * 5, width: 10, rows: 4, color: '#FFB06A' })}`
  })
  // Points every 10 units from -5 to 325, past both edges, so that no end of the cord shows while
  // the scene slides left.
  const cord = Array.from(
    { length: 34 },
    (_, index) => `${index * 10 - 5} ${30 + 23 * Math.sin((Math.PI * (index * 10 + 21)) / 330) - (index * 10 - 5) * 0.035}`,
  )
  // The boat is drawn facing left and mirrored. Since 284 is twice its middle at 142, the mirrored
  // middle lies at 142 + `x` and travels from 80 to 176 before the scene's own shift and scale.
  const boat = { x: -62 + 96 * time, y: 1.6 * Math.sin(TURN * 2 * time), tilt: 1.4 * Math.sin(TURN * (2 * time + 0.2)) }
  // Three strokes of the oar in the clip, 16 degrees each way about its upper part.
  const stroke = 16 * Math.sin(TURN * 3 * time)
  // The scene slides 10 to the left while the skyline moves 4 back within it, so the far town
  // seems to pass more slowly than the water. The scale of 1.06 makes the 330 wide scene reach the
  // right edge throughout.
  return picture(`<defs>
    ${gradient('linear', 'sky', DOWN, [
      [0, '#241B3A'],
      [0.6, '#6B4A78'],
      [1, '#C27F7B'],
    ])}
    ${gradient('linear', 'water', DOWN, [
      [0, '#7D5273'],
      [1, '#171529'],
    ])}
    ${gradient('radial', 'lamp', AROUND, [
      [0, '#FFE0A0'],
      [0.3, '#FF9F5A', 0.6],
      [1, '#FF9F5A', 0],
    ])}</defs>
    <g transform="translate(${-10 * time} 0) scale(1.06)"><rect width="330" height="180" fill="url(#sky)"/>
    <g transform="translate(${4 * time} 0)"><path d="M-10 112V84h32V70h20v20h26V76l14-9 14 9v20h40V82h26v-8l12-8 12 8v14h30V70h22v20h28V78h74v34z" fill="#2A1E3E"/>
    <path d="M12 92h4v5h-4zM48 82h4v5h-4zM78 84h4v5h-4zM84 84h4v5h-4zM150 90h4v5h-4zM176 80h4v5h-4zM222 80h4v5h-4zM262 96h4v5h-4zM292 88h4v5h-4z" fill="#FFC877"/></g>
    <rect y="112" width="330" height="68" fill="url(#water)"/>
    <path d="M${cord.join('L')}" stroke="#140F22" fill="none"/>${lanterns.join('')}
    <g transform="translate(${284 + boat.x} ${boat.y}) scale(-1 1) rotate(${boat.tilt} 142 146)">
    <path d="M118 146v-16c8-7 24-7 32 0v16z" fill="#3B2636"/><path d="M96 138c14 8 74 8 92 0l-8 14h-74z" fill="#120E1E"/>
    <path d="M134 126V96" stroke="#120E1E" stroke-width="1.6"/><path d="M135 97c12 4 18 12 19 21h-19z" fill="#C9B08E"/>
    <path d="M167 140l3-12h6l4 12z" fill="#A63E33"/><circle cx="173" cy="124" r="3.4" fill="#17131A"/><circle cx="172" cy="120" r="1.7" fill="#17131A"/>
    <path d="M176 131l16 18" stroke="#120E1E" stroke-width="1.3" transform="rotate(${stroke} 177 132)"/>
    <circle cx="101" cy="133" r="13" fill="url(#lamp)"/><rect x="99" y="130" width="4" height="6" rx="1" fill="#FFE3AE"/></g></g>`)
}

/**
 * The order within the pairs matters: top then bottom for the wall, and the shaded colour before
 * the lit one for coat and skin.
 */
interface Face {
  wall: [string, string]
  coat: [string, string]
  skin: [string, string]
  brows: string
  /** Behind the head and in front of it. */
  behind?: string
  front: string
}

/**
 * The warm light sits right of the middle, so the lit coat colour covers the right half and the
 * shade the left half of the face. `behind` is drawn before the coat and neck, `front` over
 * everything.
 */
function drawPortrait({ wall: [top, bottom], coat: [coat, litCoat], skin: [shade, skin], brows, behind = '', front }: Face): string {
  return picture(`<defs>${gradient('linear', 'wall', DOWN, [
    [0, top],
    [1, bottom],
  ])}
    ${gradient('radial', 'warmth', AROUND, [
      [0, '#F0B878', 0.6],
      [1, '#F0B878', 0],
    ])}</defs>
    <rect width="320" height="180" fill="url(#wall)"/><circle cx="196" cy="62" r="96" fill="url(#warmth)"/>${behind}
    <path d="M86 180c4-34 24-48 54-52h40c30 4 50 18 54 52z" fill="${coat}"/><path d="M160 128h20c30 4 50 18 54 52h-74z" fill="${litCoat}"/>
    <path d="M146 106h28v24c-6 9-22 9-28 0z" fill="${shade}"/>
    <path d="M132 74c0-26 12-38 28-38s28 12 28 38c0 24-14 42-28 42s-28-18-28-42z" fill="${skin}"/>
    <path d="M160 36c-16 0-28 12-28 38 0 24 14 42 28 42z" fill="${shade}" opacity=".55"/>
    <path d="M143 78q5-3 10 0M167 78q5-3 10 0" stroke="${brows}" stroke-width="2" fill="none" stroke-linecap="round"/>
    <path d="M159 82l-2 11h5" stroke="${shade}" stroke-width="1.6" fill="none"/>
    <path d="M154 102q6 3 12 0" stroke="#8C3F38" stroke-width="2" fill="none" stroke-linecap="round"/>${front}`)
}

export const LIN_YUE = drawPortrait({
  wall: ['#2B4A52', '#12242B'],
  coat: ['#A63E33', '#C9523F'],
  skin: ['#C08F7B', '#F0CDB0'],
  brows: '#17131A',
  behind: `<path d="M122 120c-6-30-4-92 38-92s44 62 38 92c-12 8-64 8-76 0z" fill="#17131A"/><circle cx="160" cy="22" r="13" fill="#17131A"/>
    <path d="M140 20l40-5" stroke="#D4A33F" stroke-width="2.5"/>`,
  front: `<path d="M130 80c0-30 14-46 34-44 18 1 26 16 26 42-6-8-10-16-12-24-12 10-30 8-38 4-4 6-7 14-10 22z" fill="#17131A"/>
    <path d="M140 128c10 14 30 14 40 0l8 4-22 30h-12l-22-30z" fill="#E9DCC6"/>`,
})

/**
 * The beard in `front` covers the mouth that every portrait gets, so a mouth is drawn again on top
 * of it.
 */
export const KEEPER_TAO = drawPortrait({
  wall: ['#37415C', '#151A2A'],
  coat: ['#2B3A4F', '#3A4D67'],
  skin: ['#96664F', '#D9A988'],
  brows: '#D8D8D2',
  front: `<path d="M128 62c2-24 16-32 32-32s30 8 32 32l8 3c-24-6-56-6-80 0z" fill="#1A2436"/>
    <path d="M122 65c26-7 50-7 76 0l2 5c-28-5-52-5-80 0z" fill="#0E1522"/>
    <path d="M132 84c2 22 10 46 28 46s26-24 28-46c-4 10-10 12-14 10-8-5-20-5-28 0-4 2-10 0-14-10z" fill="#DCDAD2"/>
    <path d="M154 103q6 3 12 0" stroke="#8C5248" stroke-width="2" fill="none"/><circle cx="160" cy="46" r="4" fill="#D4A33F"/>`,
})

/**
 * Built without `drawPortrait`, from back to front: the glow and shadow, then the glass, its bars,
 * and the flame over them.
 */
export const STORM_LANTERN = picture(`<defs>${gradient('linear', 'wall', DOWN, [
  [0, '#3B4038'],
  [1, '#171A16'],
])}
  ${gradient('radial', 'lamp', AROUND, [
    [0, '#FFE3A4'],
    [0.35, '#F2A24E', 0.55],
    [1, '#F2A24E', 0],
  ])}</defs>
  <rect width="320" height="180" fill="url(#wall)"/><circle cx="160" cy="92" r="88" fill="url(#lamp)"/>
  <ellipse cx="160" cy="154" rx="66" ry="9" fill="#0B0D0A" opacity=".6"/>
  <path d="M138 46c0-22 44-22 44 0" stroke="#A8823F" stroke-width="3.5" fill="none"/><path d="M134 58l10-14h32l10 14z" fill="#8A642C"/>
  <path d="M132 58h56v6h-56z" fill="#C59A4B"/><path d="M137 64h46v72h-46z" fill="#FFDD98" stroke="#8A642C" stroke-width="3.5"/>
  <path d="M160 64v72M137 100h46" stroke="#8A642C" stroke-width="2.5"/>
  <path d="M160 82c8 10 11 16 11 22a11 11 0 0 1-22 0c0-6 4-12 11-22z" fill="#FFF7DC"/>
  <path d="M130 136h60v8h-60z" fill="#C59A4B"/><path d="M136 144h48v7h-48z" fill="#7A5524"/>`)
