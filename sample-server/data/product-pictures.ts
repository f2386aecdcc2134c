/** Line drawings on a 100 by 100 field; `#` is the product's colour. */
const shapes = {
  pan: '<circle cx="38" cy="56" r="26" fill="#"/><circle cx="38" cy="56" r="19" fill="#fff3"/><path d="M58 39 84 16l6 7-26 24z" fill="#555"/>',
  pot: '<path d="M20 42h60v30a10 10 0 0 1-10 10H30a10 10 0 0 1-10-10z" fill="#"/><path d="M18 34h64v6H18zM45 24h10v8H45zM8 48h10v7H8zM82 48h10v7H82z" fill="#555"/>',
  knife:
    '<path d="M12 66 66 22l6 8c-12 22-34 40-56 44z" fill="#c8cdd2"/><path d="m66 22 16-13 8 10-17 13z" fill="#"/>',
  spoon:
    '<ellipse cx="30" cy="70" rx="18" ry="14" fill="#" transform="rotate(-45 30 70)"/><path d="M40 55 82 13l5 5-42 42z" fill="#555"/>',
  board:
    '<rect x="14" y="24" width="72" height="52" rx="8" fill="#"/><circle cx="76" cy="34" r="4" fill="#fff"/><path d="M24 40h38M24 52h46M24 64h42" stroke="#fff5" stroke-width="2"/>',
  bowl: '<path d="M12 42h76a38 38 0 0 1-76 0z" fill="#"/><path d="M36 80h28v5H36z" fill="#555"/>',
  plate: '<circle cx="50" cy="50" r="38" fill="#"/><circle cx="50" cy="50" r="25" fill="#fff4"/>',
  mug: '<path d="M22 26h44v46a8 8 0 0 1-8 8H30a8 8 0 0 1-8-8z" fill="#"/><path d="M66 38h8a10 10 0 0 1 10 10v4a10 10 0 0 1-10 10h-8" fill="none" stroke="#" stroke-width="7"/>',
  box: '<path d="M16 40h68l-5 42H21z" fill="#"/><rect x="12" y="28" width="76" height="10" rx="4" fill="#555"/>',
  jar: '<rect x="28" y="30" width="44" height="54" rx="10" fill="#"/><rect x="32" y="16" width="36" height="12" rx="3" fill="#555"/><path d="M36 44h28v18H36z" fill="#fff5"/>',
  tray: '<path d="M10 38h80l-8 28H18z" fill="#"/><path d="M20 44h60l-5 16H25z" fill="#fff3"/>',
  glove:
    '<path d="M30 84V46c0-9 3-30 14-30 8 0 8 20 8 26 4-8 14-18 20-12 5 6-6 18-8 32v22z" fill="#"/><path d="M28 76h38v10H28z" fill="#555"/>',
  spade:
    '<path d="M46 8h8v46h-8zM38 6h24v7H38z" fill="#555"/><path d="M34 50h32v20c0 10-8 18-16 24-8-6-16-14-16-24z" fill="#"/>',
  rake: '<path d="M47 8h6v52h-6z" fill="#555"/><path d="M22 58h56v7H22z" fill="#"/><path d="M25 65v22M37 65v22M50 65v22M63 65v22M75 65v22" stroke="#" stroke-width="5"/>',
  shears:
    '<path d="m48 48 24-36 5 4-20 38zM52 48 28 12l-5 4 20 38z" fill="#c8cdd2"/><path d="m44 52 8 5-14 32-9-5zM56 52l-8 5 14 32 9-5z" fill="#"/><circle cx="50" cy="50" r="4" fill="#555"/>',
  can: '<path d="M30 40h38v42H30z" fill="#"/><path d="M30 62 10 34l6-4 16 18z" fill="#"/><path d="M36 40c0-18 40-22 38 6l-6 20" fill="none" stroke="#555" stroke-width="5"/><path d="m6 34 12-9 3 4-12 9z" fill="#555"/>',
  hose: '<g fill="none" stroke="#" stroke-width="7"><circle cx="48" cy="54" r="32"/><circle cx="48" cy="54" r="21"/><path d="M80 54c0-20 4-30 12-36"/></g><path d="m86 20 8-12 4 3-7 13z" fill="#555"/>',
  planter:
    '<path d="M24 44h52l-7 40H31z" fill="#"/><path d="M20 36h60v9H20z" fill="#" stroke="#fff4"/><path d="M50 36c-2-18-14-22-22-22 0 12 8 20 22 22 2-14 10-24 24-26 0 14-8 24-24 26z" fill="#5f9e52"/>',
}
/**
 * Follows the keys of `shapes`, so a new drawing becomes a permitted shape with no second edit
 * here. Renaming or removing one makes every kind in products.ts that still uses it fail the type
 * check.
 */
export type ProductShape = keyof typeof shapes

interface PicturedProduct {
  shape: ProductShape
  /**
   * Lands as it stands between the quotes of a fill or stroke attribute, so a hex colour needs its
   * own leading `#`: the mark in the drawing is replaced, not prefixed.
   */
  colour: string
}

/** What nobody has drawn looks like a closed box. */
const unknownProduct: PicturedProduct = { shape: 'box', colour: '#9aa3ad' }

/**
 * The default steps in for an argument that is undefined, as a failed lookup gives, and it does so
 * as a whole: an object that is passed gets no missing field filled in. Null is not covered and
 * would throw when it is taken apart.
 */
export function productPicture({ shape, colour } = unknownProduct): string {
  // The quotes belong to the search text. They limit the match to attributes whose whole value is
  // `#`, so fixed colours such as "#555" or "#fff3" stay. With '#6f9bb8', fill="#" becomes
  // fill="#6f9bb8".
  const drawing = shapes[shape].replaceAll('"#"', `"${colour}"`)
  // The namespace is needed for the text to work as an image of its own. Each unit of the drawing
  // becomes 4 pixels, and the grey field stands first because later elements are painted over
  // earlier ones.
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 100 100" width="400" height="400">
<rect width="100" height="100" fill="#f4f5f7"/>${drawing}</svg>`
}
