/** What is known of the keyboard's layout, so that shortcuts work while it writes in another script. */

declare global {
  interface Navigator {
    /** Missing in some browsers. */
    readonly keyboard?: { getLayoutMap(): Promise<ReadonlyMap<string, string>> }
  }
}

/** The end of Latin Extended-B. */
const LAST_LATIN = 591
const isLatin = (character: string): boolean => character.charCodeAt(0) <= LAST_LATIN

/** What each key writes by itself on the Latin layout, or on the first of several; empty where there is none. */
let characters: ReadonlyMap<string, string> = new Map()
/** The only layout has other letters. */
let hasNoLatin = false
/** By the last letter that was typed: the signs on a Greek or Hebrew keyboard look like any others. */
let lastWasOther = false

const isOtherScript = (): boolean => hasNoLatin || lastWasOther

/** Nobody tells of a change of the layout, so it is read anew before each shortcut: once its modifier is down. */
export function followLayout(event: KeyboardEvent): void {
  const { key, repeat } = event
  if (/^[\p{L}\p{M}]$/u.test(key) && !event.getModifierState('AltGraph')) {
    lastWasOther = !isLatin(key)
    hasNoLatin &&= lastWasOther
  }
  if (repeat || !/^(Control|Alt|Meta)$/.test(key)) return
  navigator.keyboard?.getLayoutMap().then(
    (map) => {
      hasNoLatin = !isLatin(map.get('KeyA') ?? 'a')
      characters = hasNoLatin ? new Map() : map
    },
    (error: unknown) => console.warn('The keyboard layout cannot be read:', error),
  )
}

export const layoutOf = ({ code }: KeyboardEvent): { plain?: string; isOtherScript: boolean } => ({
  plain: characters.get(code),
  isOtherScript: isOtherScript(),
})

/** The Latin letter or the sign that a key stands for where labels are Latin. */
export function latinKey({ key, code }: KeyboardEvent): string {
  if (key.length === 1 && isLatin(key) && !isOtherScript()) return key
  return characters.get(code) ?? /^(?:Key|Digit)(.)$/.exec(code)?.[1]?.toLowerCase() ?? key
}
