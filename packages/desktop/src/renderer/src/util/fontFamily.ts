/** A font's name as style sheets take it: "Source Sans 3" ends in a word that is none there. A list stays one. */
export const fontFamily = (name: string): string =>
  name === '' || CSS.supports('font-family', name) ? name : `"${name.replace(/["\\]/g, '\\$&')}"`
