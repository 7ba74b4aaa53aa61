type Constructor = abstract new (...args: never[]) => object

/**
 * A class decorator that gives a class the methods and accessors which the given classes define
 * themselves (not what they inherit). A later class wins over an earlier one, and all of them over the
 * decorated class.
 */
export function mixins(...sources: Constructor[]) {
  return <T extends Constructor>(target: T): void => {
    for (const source of sources) {
      const { constructor: _, ...members } = Object.getOwnPropertyDescriptors<object>(source.prototype)
      Object.defineProperties(target.prototype, members)
    }
  }
}
