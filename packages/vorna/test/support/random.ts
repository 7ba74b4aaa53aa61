/** A sequence of numbers from 0 to 1 that comes back with its seed, and so do failures. */
export function random(seed: number): () => number {
  let state = seed
  return () => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0
    return state / 2 ** 32
  }
}

const INLINE_PIECES =
  '* ** _ __ ~~ ~ ^ ` `` $ $$ [ ] ( ) ](b) ![ ][ [foo] \\ \\\\ < > & &amp; : :a: :smile: {++ ++} {-- --} {~~ ~> ~~} {>> <<} {== ==} # ! "t" word 中 😀 a1 www.a.bc http://a.bc/d m@a.bc'
    .split(' ')
    .concat(' ', '  ', '\n', '  \n')

/** A text that is full of inline syntax, most of it broken. */
export function randomInlineText(next: () => number, pieces: readonly string[] = INLINE_PIECES): string {
  return Array.from({ length: 1 + next() * 12 }, () => pieces[Math.floor(next() * pieces.length)]).join('')
}

export const HTML_PIECES =
  '<b> </b> <u class="x"> </u> <ruby> </ruby> <rt>a</rt> <br> <img src="a.png"> <div> </div> <td> </td> <pre> </pre> <a href="javascript:x"> </a> <input> </input> <table> </table> <p> </p> <!--a--> <script> </script> text **b** \n'
    .split(' ')
    .concat(' ')
